/*
 * Edits the cloud parsing settings of a partner. The fields start from the stored settings and
 * live in local state; saving sends all of them to the store together, with the token first passed
 * through secretToSend.
 */
import { useState } from 'react'
import type { CloudParsingSettings } from '../../../common/partners/profile'
import { appToast } from '../../shell/feedback/toast'
import { FormRow, Input, SecretField, Select, Switch } from '../../ui'
import { FormDialog } from '../form-dialog'
import { secretToSend } from '../stored-secret'
import type { KnowledgeStore } from './knowledge-store'

/**
 * The second entry is shown but cannot be picked. Because of that the provider state can hold it
 * only when the stored settings already do.
 */
const KNOWLEDGE_CLOUD_PARSING_PROVIDER_OPTIONS = [
  { value: 'mineru', label: 'MinerU' },
  { value: 'document-ai', label: '通用文档解析（敬请期待）', disabled: true },
] as const

interface KnowledgeParsingSettingsDialogProps {
  store: KnowledgeStore
  stored: CloudParsingSettings
  saving: boolean
}

/** Which addresses may be given the token is for the main process to say. */
export function KnowledgeParsingSettingsDialog({ store, stored, saving }: KnowledgeParsingSettingsDialogProps) {
  // Enabled, provider and endpoint are copied from stored on mount, so settings that arrive later
  // do not overwrite what the user is typing.
  const [enabled, setEnabled] = useState(stored.enabled)
  const [provider, setProvider] = useState(stored.provider)
  const [endpoint, setEndpoint] = useState(stored.endpoint)
  // Starts as an empty string and not as the stored token; the field learns through hasToken that
  // one exists. An emptied field gives an empty string, while null from the field stays null, and
  // secretToSend gets that difference along with hasToken.
  const [token, setToken] = useState<string | null>('')
  const hasToken = stored.accessToken !== ''
  const isMineru = provider === 'mineru'
  // Locks the three fields while parsing is off. Their values are kept and still go out with the
  // next save.
  const disabled = !enabled || saving

  const save = () => {
    // Holds back just the combination of enabled and another provider than MinerU: a stored
    // document-ai with the switch on gives the warning and sends nothing, but with the switch off
    // it is saved.
    if (enabled && !isMineru) appToast.warning('该云解析服务暂未开放')
    else void store.saveSettings({ enabled, provider, endpoint, accessToken: secretToSend(token, hasToken) })
  }
  return (
    <FormDialog
      title="解析设置"
      width={780}
      submitLabel="保存设置"
      busy={saving}
      onClose={store.closeDialog}
      onSubmit={save}
    >
      <FormRow
        label="云解析"
        layout="beside"
        help="本地无法读取正文时，可使用 MinerU 在线解析补充提取；旧版 DOC、PPT 需要访问令牌。"
      >
        <Switch checked={enabled} disabled={saving} onCheckedChange={setEnabled} />
      </FormRow>
      <div className="grid grid-cols-[3fr_4fr_5fr] gap-3">
        <FormRow label="解析服务">
          <Select
            options={KNOWLEDGE_CLOUD_PARSING_PROVIDER_OPTIONS}
            value={provider}
            disabled={disabled}
            onValueChange={setProvider}
          />
        </FormRow>
        <FormRow label={isMineru ? '服务地址（可选）' : '服务地址'}>
          <Input
            value={endpoint}
            placeholder={isMineru ? '默认使用 MinerU 在线解析' : 'https://example.com/parse'}
            disabled={disabled}
            onChange={event => setEndpoint(event.target.value.trim())}
          />
        </FormRow>
        <FormRow label="访问令牌">
          <SecretField
            saved={hasToken}
            value={token}
            placeholder={isMineru ? '旧版 DOC、PPT 精准解析需要填写' : '可选'}
            disabled={disabled}
            onValueChange={value => setToken(value?.trim() ?? null)}
          />
        </FormRow>
      </div>
      <p className="text-muted-foreground text-xs">
        开启后，无法本地读取的 PDF、文档或表格会发送到 MinerU 提取正文；DOC、PPT
        将使用需要令牌的精准解析，敏感资料建议保持关闭。
      </p>
    </FormDialog>
  )
}

/*
 * Asks for a partner and enables the agent there. It offers just the partners found without the
 * agent, checks the chosen one again on submitting and leaves the enabling to the library, which
 * then reloads its list. The dialog closes only after success; a failure is shown as a toast and
 * leaves the choice in place.
 */
import { useState } from 'react'
import type { RunnableAgent } from '../../../common/partners/runnable-agent'
import { failureText } from '../../shell/feedback/error-text'
import { appToast } from '../../shell/feedback/toast'
import { workSpaceStore } from '../../shell/stores/workspace-store'
import { Button, Dialog, DialogLoadingSkeleton, ErrorNote, Select } from '../../ui'
import { useAnswer } from '../lists/use-answer'
import { type AgentLibrary, readBindings } from './agent-library'
import { partnerOption } from './option-card'

async function readPartnersWithout(slug: string) {
  await workSpaceStore.ensureFresh()
  const partners = workSpaceStore.state.workspaceItems
  // A partner whose profile can't be read counts as not having the agent, so it is still offered.
  const bound = new Set((await readBindings(partners))(slug))
  return partners.filter(({ wkpCode }) => !bound.has(wkpCode))
}

interface AgentEnablementDialogProps {
  agent: RunnableAgent
  library: AgentLibrary
  onClose: () => void
}

export function AgentEnablementDialog({ agent: { slug, manifest }, library, onClose }: AgentEnablementDialogProps) {
  const {
    value: available,
    error,
    loading,
    retry,
  } = useAnswer(() => readPartnersWithout(slug), '获取数字伙伴列表失败', appToast.error)
  const [chosen, setChosen] = useState<string>()
  const [saving, setSaving] = useState(false)
  // The first partner stands in until one is chosen, and also when the chosen one is missing after
  // a retry. With no partner left this is undefined, which disables the submit button.
  const partner = available?.find(({ wkpCode }) => wkpCode === chosen) ?? available?.[0]

  const add = async () => {
    if (!partner) return appToast.warning('请先选择数字伙伴')
    setSaving(true)
    try {
      // A conversation may have enabled it meanwhile.
      if ((await readBindings([partner]))(slug).length > 0) {
        // Reads the list again, so that this partner drops out and another can be chosen in the
        // same dialog.
        retry()
        return appToast.warning('该智能体已经在这个数字伙伴中')
      }
      await library.enable(slug, partner.wkpCode)
      appToast.success('已添加到数字伙伴')
      onClose()
    } catch (failure) {
      appToast.error(failureText(failure, '添加失败'))
    } finally {
      // Runs on the early return above too, so the dialog doesn't stay busy.
      setSaving(false)
    }
  }

  return (
    <Dialog
      open
      onOpenChange={onClose}
      busy={saving}
      title={<span className="wrap-anywhere">赋能「{manifest.name}」到数字伙伴</span>}
      description="赋能只会绑定到所选数字伙伴，不会复制出新的智能体。"
      onSubmit={add}
      footer={
        !loading && (
          <>
            <Button disabled={saving} onClick={onClose}>
              取消
            </Button>
            <Button type="submit" variant="primary" disabled={!partner} loading={saving}>
              添加
            </Button>
          </>
        )
      }
    >
      {loading && <DialogLoadingSkeleton label="正在加载数字伙伴" />}
      {error && <ErrorNote onRetry={retry}>{error}</ErrorNote>}
      {available && (
        <Select
          aria-label="数字伙伴"
          placeholder={available.length > 0 ? '请选择数字伙伴' : '该智能体已添加到全部'}
          disabled={saving || available.length === 0}
          options={available.map(partnerOption)}
          value={partner?.wkpCode}
          onValueChange={setChosen}
        />
      )}
    </Dialog>
  )
}

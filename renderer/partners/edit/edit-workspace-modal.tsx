/*
 * Edits the name, text and icon of a new or existing partner in a dialog. The outer component
 * gives the inner one a new key for each opening, so that its fields start from the workspace
 * passed in. The inner one holds the draft, sends a custom icon off as soon as it is picked, and
 * on submit runs its checks before it hands trimmed values to `onOk`.
 */
import { ImageUp } from 'lucide-react'
import { useState } from 'react'
import { MAX_PARTNER_NAME } from '../../../common/limits'
import { appToast } from '../../shell/feedback/toast'
import { findWorkspacePresetIcon, getWorkspaceIconUrl, workspaceIcons } from '../../shell/preset-icons'
import { Avatar, Button, Dialog, FormRow, Input, PictureRadioGroup, Spinner, Textarea } from '../../ui'
import { CustomIconPanel } from './custom-icon-panel'
import { findNameFault, type WorkspaceFormValues } from './partner-form'
import type { WorkspaceView } from './partner-view'
import { useIconUpload } from './use-icon-upload'

export interface EditWorkspaceModalProps {
  open: boolean
  workspace: WorkspaceView
  /**
   * Changes only the title and the label of the submit button.
   */
  isNew?: boolean
  onCancel: () => void
  /** The dialog is busy until this settles, and keeps what was typed. The owner closes it. */
  onOk: (values: WorkspaceFormValues) => Promise<void>
}

/** Name, text and picture of a partner. */
export function EditWorkspaceModal(props: EditWorkspaceModalProps) {
  const { open, workspace } = props
  // Remembers `open` from the last drawing, so that a change can be noticed during the next one.
  const [opening, setOpening] = useState({ open, count: 0 })
  // Each opening begins with the partner's own values; a closing dialog keeps its own while it fades.
  if (open !== opening.open) setOpening({ open, count: opening.count + Number(open) })
  // A new key makes React drop the old dialog with its state. The count rises on opening only:
  // from 0, opening gives 1, closing leaves 1 and the next opening gives 2. With the code in the
  // key, a change of partner starts afresh too.
  return <PartnerDialog key={`${opening.count} ${workspace.wkpCode}`} {...props} />
}

/**
 * Shares the radio group with the ids of the presets, so no preset may have this id.
 */
const CUSTOM = 'custom'

function PartnerDialog({ open, workspace, isNew = false, onCancel, onOk }: EditWorkspaceModalProps) {
  const [name, setName] = useState(workspace.name)
  const [remark, setRemark] = useState(workspace.remark)
  // No address, or that of a known preset, counts as a preset; anything else is taken for an
  // uploaded picture.
  const isPreset = !workspace.iconUrl || findWorkspacePresetIcon(workspace.iconUrl) !== undefined
  /** The id of a preset picture, or `CUSTOM`. */
  const [icon, setIcon] = useState(isPreset ? workspace.iconId : CUSTOM)
  // Kept apart from `icon`, so that an uploaded picture is still there after the user has tried a
  // preset.
  const [customUrl, setCustomUrl] = useState(isPreset ? '' : workspace.iconUrl)
  // Holds back the name's fault until the first try to submit; from then on the message follows
  // the typing.
  const [checked, setChecked] = useState(false)
  const [saving, setSaving] = useState(false)
  // A finished upload selects the custom icon, even when the user has picked a preset in the
  // meantime.
  const { uploading, uploadCustomIconFile } = useIconUpload(url => {
    setCustomUrl(url)
    setIcon(CUSTOM)
  })
  // The current name goes along, so that an old name which breaks the rules doesn't block saving
  // while it is unchanged.
  const nameFault = findNameFault(name, workspace.name)

  const submit = async () => {
    // Comes before the checks, since a fault that stops the submission would otherwise stay
    // invisible.
    setChecked(true)
    if (nameFault || saving) return
    // Until the upload ends, `customUrl` still holds the earlier address or none, and that would
    // be saved.
    if (uploading) return appToast.warning('图标上传中，请稍候')
    const iconUrl = icon === CUSTOM ? customUrl : getWorkspaceIconUrl(icon)
    // A custom choice has no address until something has been uploaded, so it can't be saved yet.
    if (icon === CUSTOM && !iconUrl) return appToast.warning('请先上传自定义图标，或选择一个预设图标')
    setSaving(true)
    try {
      // A rejection isn't caught here: `finally` lifts the busy mark, the draft stays for another
      // try, and telling the user is left to the owner.
      await onOk({ name: name.trim(), remark: remark.trim(), iconUrl })
    } finally {
      setSaving(false)
    }
  }

  return (
    <Dialog
      open={open}
      onOpenChange={next => !next && onCancel()}
      title={isNew ? '新建数字伙伴' : '编辑数字伙伴'}
      description="设置伙伴名称、简介与工作区图标。"
      width={560}
      dismissible={false}
      busy={saving}
      onSubmit={submit}
      bodyClassName="flex flex-col gap-4"
      footer={
        <>
          <Button disabled={saving} onClick={onCancel}>
            取消
          </Button>
          <Button type="submit" variant="primary" loading={saving || uploading}>
            {isNew ? '创建' : '保存'}
          </Button>
        </>
      }
    >
      <FormRow label="数字伙伴名称" required error={checked && nameFault}>
        <Input
          value={name}
          maxLength={MAX_PARTNER_NAME}
          placeholder="请输入数字伙伴名称"
          onChange={event => setName(event.target.value)}
        />
      </FormRow>
      <FormRow label="数字伙伴简介">
        <Textarea
          rows={2}
          value={remark}
          placeholder="请输入数字伙伴简介"
          className="max-h-40"
          onChange={event => setRemark(event.target.value)}
        />
      </FormRow>
      <div className="flex flex-col gap-1.5">
        <p className="font-medium">选择图标</p>
        <PictureRadioGroup
          aria-label="工作区图标"
          value={icon}
          onValueChange={setIcon}
          options={[
            ...workspaceIcons.map(({ id, name, url }) => ({
              value: id,
              label: name,
              picture: <Avatar name={name} src={url} />,
            })),
            { value: CUSTOM, label: '自定义上传', picture: <CustomIcon url={customUrl} uploading={uploading} /> },
          ]}
        />
        {icon === CUSTOM && <CustomIconPanel url={customUrl} uploading={uploading} onFile={uploadCustomIconFile} />}
      </div>
    </Dialog>
  )
}

/**
 * An upload under way comes before an earlier picture, and the plain symbol shows only when there
 * is neither.
 */
function CustomIcon({ url, uploading }: { url: string; uploading: boolean }) {
  if (uploading) return <Spinner decorative className="size-5" />
  return url ? <Avatar name="" src={url} /> : <ImageUp className="size-5" />
}

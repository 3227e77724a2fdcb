/*
 * Collects the details of a template and publishes the partner under them. One table of fields
 * drives the layout, the required marks and the check for empty input, while a hook holds the form
 * texts and looks up the template ID before the form is shown as ready. Submitting runs the check
 * first, then hands the whole form to the publishing call. Success closes the dialog; a failure
 * becomes a toast and leaves the texts in place for another try.
 */
import { TriangleAlert, Upload } from 'lucide-react'
import { type ChangeEvent, useState } from 'react'
import { safeWorkspaceBridgeErrorMessage, workspaceOperationFailureReasonCode } from '../../shell/feedback/error-text'
import { appToast } from '../../shell/feedback/toast'
import { DialogLoadingBoundary, FormRow, Input, Textarea } from '../../ui'
import { FormDialog } from '../form-dialog'
import type { PublishedRole, PublishForm } from './publish-defaults'
import { publishDigitalHumanTemplateFromWorkspace } from './publish-template'
import { usePublishForm } from './use-publish-form'

interface Field {
  /**
   * The form is read and written through this key, so a field can only name something that the
   * publish form really has.
   */
  key: keyof PublishForm
  label: string
  placeholder: string
  /** What a required field says when it is empty. */
  missing?: string
  rows?: number
  /** Of the six columns. */
  span: string
}

/**
 * The order here is the order on screen, and the spans fill rows of six columns: name 4 + version
 * 2, category 3 + tags 3. A field with a `missing` text is required; one without it may stay
 * empty.
 */
const FIELDS: Field[] = [
  {
    key: 'id',
    label: '模板 ID',
    placeholder: '例如：generic-digital-human',
    missing: '请输入模板 ID',
    span: 'col-span-6',
  },
  { key: 'name', label: '模板名称', placeholder: '例如：通用数字人', missing: '请输入模板名称', span: 'col-span-4' },
  { key: 'version', label: '版本', placeholder: '例如：1.0.0', missing: '请输入版本号', span: 'col-span-2' },
  {
    key: 'description',
    label: '模板描述',
    placeholder: '说明这个数字人模板适用的业务场景',
    rows: 3,
    span: 'col-span-6',
  },
  { key: 'category', label: '分类', placeholder: '例如：运营、销售、客服', span: 'col-span-3' },
  { key: 'tags', label: '标签', placeholder: '用逗号分隔', span: 'col-span-3' },
  { key: 'releaseNote', label: '发布说明', placeholder: '本次发布说明', rows: 2, span: 'col-span-6' },
  { key: 'minClientVersion', label: '最低客户端版本', placeholder: '例如：1.0.0', span: 'col-span-3' },
  { key: 'creatorName', label: '发布者', placeholder: '发布者名称', span: 'col-span-3' },
]

export function PublishDigitalHumanTemplateDialog({ role, onClose }: { role: PublishedRole; onClose: () => void }) {
  const { form, setForm, checkingId, idNote } = usePublishForm(role)
  const [checked, setChecked] = useState(false)
  const [publishing, setPublishing] = useState(false)
  // Gives the message for a required field that is blank, `false` for a filled one and `undefined`
  // for an empty optional one. Text of blanks only, such as "  ", counts as empty.
  const faultOf = ({ key, missing }: Field) => !form[key].trim() && missing

  const publish = async () => {
    // Messages stay hidden until the first attempt to submit. From then on they follow the typing,
    // because the fault is worked out again on each draw.
    setChecked(true)
    if (FIELDS.some(faultOf)) return
    setPublishing(true)
    try {
      await publishDigitalHumanTemplateFromWorkspace(role, form)
      appToast.success('数字人模板已上传并提交发布')
      onClose()
    } catch (failure) {
      console.error('发布数字人模板失败', {
        wkpCode: role.wkpCode,
        reasonCode: workspaceOperationFailureReasonCode(failure),
      })
      appToast.error(safeWorkspaceBridgeErrorMessage(failure, '发布数字人模板失败'))
      // Only a failure has to make the form editable again: after a success `onClose` has already
      // asked the owner to take the dialog away.
      setPublishing(false)
    }
  }

  return (
    <FormDialog
      title="发布数字人模板"
      width={600}
      submitLabel="上传并发布"
      submitIcon={<Upload />}
      submitDisabled={checkingId}
      busy={publishing}
      onSubmit={publish}
      onClose={onClose}
    >
      <div className="flex gap-2 rounded-lg bg-warning/11 px-3 py-2 text-warning-text">
        <TriangleAlert className="mt-0.5 size-4 shrink-0" />
        <div>
          <p>
            发布后所有人都能获取该数字伙伴的角色说明、行为与边界、技能、智能体、定时任务（含提示词和运行参数，不含密码）和整个知识库（含上传的原始文件）。
          </p>
          <p>对话、记忆、素材、连接器和 IM 配置不会随模板发布。</p>
        </div>
      </div>
      <DialogLoadingBoundary loading={checkingId} label="正在检查模板 ID">
        <div className="grid grid-cols-6 gap-3">
          {FIELDS.map(field => {
            const { key, label, placeholder, missing, rows, span } = field
            // Shared by the one-line and the multi-line control, which is why the change handler
            // accepts events of both elements.
            const control = {
              value: form[key],
              placeholder,
              disabled: publishing,
              onChange: ({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) =>
                setForm({ ...form, [key]: target.value }),
            }
            return (
              <FormRow
                key={key}
                label={label}
                required={Boolean(missing)}
                error={checked && faultOf(field)}
                help={key === 'id' && idNote}
                className={span}
              >
                {rows ? (
                  <Textarea {...control} rows={rows} className="max-h-40" />
                ) : (
                  // The first field comes too late for the dialog's own look at what to focus.
                  <Input {...control} autoFocus={key === 'id'} />
                )}
              </FormRow>
            )
          })}
        </div>
      </DialogLoadingBoundary>
    </FormDialog>
  )
}

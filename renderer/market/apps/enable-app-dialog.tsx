/*
 * Binds one app to one partner's workspace. The partners that already have the app are worked out
 * from the row and can't be picked, and the first free one is preselected. Submitting sends the
 * binding to the cloud: a failure leaves the dialog open for another try, a success reports to the
 * parent, which has to close the dialog and refresh its list.
 */
import { useState } from 'react'
import type { CloudAppRow } from '../../../common/cloud/apps'
import { addAppToWorkspace } from '../../shell/cloud/apps'
import { appToast } from '../../shell/feedback/toast'
import type { WorkspaceItem } from '../../shell/stores/workspace-store'
import { Button, Dialog, FormRow, Select } from '../../ui'
import { isEnabledIn } from './app-filters'

interface AppEnablementDialogProps {
  app: CloudAppRow
  partners: readonly WorkspaceItem[]
  onClose: () => void
  onDone: () => void
}

export function AppEnablementDialog({ app, partners, onClose, onDone }: AppEnablementDialogProps) {
  // Partners that have the app stay visible but disabled, so the user sees why they can't be
  // chosen.
  const options = partners.map(({ wkpCode, wkpName }) => ({
    value: wkpCode,
    label: wkpName,
    disabled: isEnabledIn(app, wkpCode),
  }))
  const free = options.filter(({ disabled }) => !disabled)
  // Only the first render sets this default; it is undefined when no partner is free.
  const [target, setTarget] = useState(free[0]?.value)
  const [submitting, setSubmitting] = useState(false)
  const submit = async () => {
    // Looked up again among the free ones, because the partners may have changed since the target
    // was set. A target no longer free leads to the warning, not to a request.
    const wkpCode = free.find(({ value }) => value === target)?.value
    if (!wkpCode) return appToast.warning('请选择可绑定的工作空间')
    setSubmitting(true)
    try {
      await addAppToWorkspace(app.code, wkpCode)
    } catch {
      // Released only on failure. After a success the dialog stays busy until the parent removes
      // it, so it can't be sent twice.
      setSubmitting(false)
      return appToast.error('添加失败')
    }
    appToast.success(`成功将 ${app.name} 添加到工作空间`)
    // Not onClose, which would leave the parent's rows without the new binding.
    onDone()
  }
  return (
    <Dialog
      open
      onOpenChange={onClose}
      dismissible={false}
      busy={submitting}
      title="赋能"
      description={
        <>
          将 <strong className="wrap-anywhere font-medium text-foreground">{app.name}</strong>{' '}
          添加到一个数字伙伴工作空间。
        </>
      }
      onSubmit={submit}
      footer={
        <>
          <Button disabled={submitting} onClick={onClose}>
            取消
          </Button>
          <Button type="submit" variant="primary" disabled={free.length === 0} loading={submitting}>
            确定添加
          </Button>
        </>
      }
    >
      <FormRow label="目标数字伙伴">
        <Select
          options={options}
          value={free.length > 0 ? target : undefined}
          onValueChange={setTarget}
          placeholder={free.length > 0 ? '请选择数字伙伴' : '该应用已赋能全部数字伙伴'}
        />
      </FormRow>
    </Dialog>
  )
}

/*
 * Gives small forms a shared `Dialog` with a cancel and a submit button. Fields and `onSubmit`
 * reach `Dialog` through the spread props. While `busy` is set, cancelling is disabled and the
 * close button is gone, so the owner has to clear it after a failure too.
 */
import type { ReactNode } from 'react'
import { Button, Dialog, type DialogProps } from '../ui'

interface FormDialogProps extends Pick<DialogProps, 'title' | 'description' | 'width' | 'children'> {
  submitLabel: string
  submitIcon?: ReactNode
  submitDisabled?: boolean
  busy: boolean
  onSubmit: () => void
  onClose: () => void
}

/** A dialog that is drawn only while it is open, so that each opening begins with fresh fields. */
export function FormDialog({ submitLabel, submitIcon, submitDisabled, busy, onClose, ...dialog }: FormDialogProps) {
  return (
    <Dialog
      {...dialog}
      open
      onOpenChange={onClose}
      busy={busy}
      closeButton={!busy}
      bodyClassName="flex flex-col gap-4"
      footer={
        <>
          <Button disabled={busy} onClick={onClose}>
            取消
          </Button>
          <Button type="submit" variant="primary" icon={submitIcon} loading={busy} disabled={submitDisabled}>
            {submitLabel}
          </Button>
        </>
      }
    />
  )
}

/*
 * Puts the questions of `confirm` on screen as alert dialogs. On mounting, the provider registers
 * as presenter, which also brings it the questions asked earlier; it appends each to its state and
 * shows the first. The dialog settles its request by approving or cancelling, then has it removed,
 * which brings up the next one.
 */
import { type ReactNode, useCallback, useEffect, useState } from 'react'
import { AlertDialog } from '../../ui'
import {
  approveConfirmRequest,
  type ConfirmRequest,
  cancelConfirmRequest,
  registerConfirmPresenter,
} from './confirm-requests'

export { confirm } from './confirm-requests'

/** Shows what `confirm` asks, one question at a time, the oldest first. */
export function ConfirmProvider({ children }: { children: ReactNode }) {
  const [requests, setRequests] = useState<ConfirmRequest[]>([])
  // Compares by identity, so removing a request that is already gone changes nothing.
  const remove = useCallback(
    (request: ConfirmRequest) => setRequests(waiting => waiting.filter(other => other !== request)),
    [],
  )
  useEffect(
    () =>
      registerConfirmPresenter(request => {
        // Early questions arrive in one go, so each has to be added to the list that the one
        // before it left, not to the list of the last render.
        setRequests(waiting => [...waiting, request])
        // `confirm` itself answers false on an abort; here only the dialog has to go.
        request.options.signal?.addEventListener('abort', () => remove(request))
      }),
    [remove],
  )
  const [active] = requests
  return (
    <>
      {children}
      {/* A new dialog for each question: a second Enter must not answer one that nobody has read. */}
      {active && <ConfirmDialog key={active.id} request={active} onDone={() => remove(active)} />}
    </>
  )
}

function ConfirmDialog({ request, onDone }: { request: ConfirmRequest; onDone: () => void }) {
  const [pending, setPending] = useState(false)
  const [error, setError] = useState<string>()
  const { title, description, confirmLabel = '确认', cancelLabel = '取消', intent, mustAnswer } = request.options

  const approve = async () => {
    // A second approval while the work runs would start `onConfirm` again.
    if (pending) return
    setPending(true)
    setError(undefined)
    try {
      await approveConfirmRequest(request)
      onDone()
    } catch (failure) {
      // The question is still unanswered at this point, so the user can try again or cancel.
      setError((failure instanceof Error && failure.message) || '操作失败，请重试')
      setPending(false)
    }
  }

  return (
    <AlertDialog
      open
      title={title}
      description={description}
      error={error}
      confirmLabel={pending ? '处理中…' : confirmLabel}
      cancelLabel={cancelLabel}
      destructive={intent === 'destructive'}
      pending={pending}
      mustAnswer={mustAnswer}
      onConfirm={approve}
      onCancel={() => {
        // Cancelling now would answer false although the running work may still succeed.
        if (pending) return
        cancelConfirmRequest(request)
        onDone()
      }}
    />
  )
}

import type { ReactNode } from 'react'

export interface ConfirmOptions {
  title: ReactNode
  description?: ReactNode
  /** "确认" unless given. */
  confirmLabel?: string
  /** "取消" unless given. */
  cancelLabel?: string
  intent?: 'destructive'
  /** Both answers cost something, so Escape is none. */
  mustAnswer?: true
  /** Work to be done while the dialog is still open. When it fails, the dialog says why and stays. */
  onConfirm?: () => unknown
  /** Takes the question back, as when the page that it is about is left. */
  signal?: AbortSignal
}

export interface ConfirmRequest {
  id: number
  options: ConfirmOptions
  resolve: (confirmed: boolean) => void
}

type Presenter = (request: ConfirmRequest) => void

let lastId = 0
let presenter: Presenter | undefined
const requestsBeforeMount: ConfirmRequest[] = []

/** Asks the user. True once he has confirmed and the work of `onConfirm` is done, false when he has not; never fails. */
export const confirm = (options: ConfirmOptions) =>
  new Promise<boolean>(resolve => {
    if (options.signal?.aborted) return resolve(false)
    options.signal?.addEventListener('abort', () => resolve(false))
    lastId += 1
    const request = { id: lastId, options, resolve }
    if (presenter) presenter(request)
    else requestsBeforeMount.push(request)
  })

export function registerConfirmPresenter(next: Presenter) {
  presenter = next
  for (const request of requestsBeforeMount.splice(0)) next(request)
  return () => {
    if (presenter === next) presenter = undefined
  }
}

export async function approveConfirmRequest({ options, resolve }: ConfirmRequest) {
  await options.onConfirm?.()
  resolve(true)
}

export const cancelConfirmRequest = ({ resolve }: ConfirmRequest) => resolve(false)

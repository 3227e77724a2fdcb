/*
 * Shows toasts, joining an optional description to the message with a full-width colon; an empty
 * one adds nothing.
 */
import { appToast } from '../../shell/feedback/toast'

const notice =
  (kind: 'success' | 'error' | 'info') =>
  (message: string, { description }: { description?: string } = {}) =>
    appToast[kind](description ? `${message}：${description}` : message)

export const toast = { success: notice('success'), error: notice('error'), info: notice('info') }

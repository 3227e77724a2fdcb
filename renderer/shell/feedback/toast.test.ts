/*
 * Checks against the toast library's own list that a repeated text appears once.
 */
import { toast } from 'sonner'
import { expect, it } from 'vitest'
import { appToast } from './toast'

it('shows a text once while it is visible', () => {
  appToast.error('无法连接服务')
  appToast.error('无法连接服务')
  appToast.info('新版本正在下载')
  expect(toast.getToasts()).toHaveLength(2)
})

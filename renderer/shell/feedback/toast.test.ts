import { toast } from 'sonner'
import { expect, it } from 'vitest'
import { appToast } from './toast'

it('shows a text once while it is visible, and keeps loading notices by their id', () => {
  appToast.error('无法连接服务')
  appToast.error('无法连接服务')
  expect(appToast.loading('正在登录', { id: 'auth', duration: Number.POSITIVE_INFINITY })).toBe('auth')
  expect(toast.getToasts()).toHaveLength(2)
  appToast.dismiss('auth')
  expect(toast.getToasts()).toHaveLength(1)
})

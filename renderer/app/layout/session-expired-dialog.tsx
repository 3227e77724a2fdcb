/*
 * Shows a dialog that cannot be dismissed while the auth store says that the session has expired,
 * and signs out on its button or after five seconds.
 */
import { useEffect } from 'react'
import { authStore } from '../../shell/account/auth-store'
import { usePageState } from '../../shell/stores/page-store'
import { Button, Dialog } from '../../ui'

const SIGN_OUT_AFTER = 5_000

/**
 * Only the store closes the dialog, so its own wish to close is ignored.
 */
const stay = () => {}

/** Nothing works without a login, so the program signs out by itself when nobody answers. */
export function SessionExpiredDialog() {
  const expired = usePageState(authStore, ({ sessionExpired }) => sessionExpired)
  useEffect(() => {
    if (!expired) return
    const timer = setTimeout(() => authStore.logout(), SIGN_OUT_AFTER)
    // Stops the sign-out when the expiry is withdrawn or the dialog unmounts first.
    return () => clearTimeout(timer)
  }, [expired])
  return (
    <Dialog
      open={expired}
      onOpenChange={stay}
      title="登录已过期"
      description="登录信息已过期，请重新登录。"
      width={360}
      closeButton={false}
      dismissible={false}
      footer={
        <Button variant="primary" onClick={() => authStore.logout()}>
          确认
        </Button>
      }
    />
  )
}

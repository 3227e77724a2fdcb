import { usePageState } from '../../shell/stores/page-store'
import { Button, Dialog } from '../../ui'
import type { AppsStore } from '../page/state/apps'

/** Stands while the user signs in to an app's site. However it is closed, the browser closes with it. */
export function AppAuthorizationDialog({ apps }: { apps: AppsStore }) {
  const message = usePageState(apps, state => state.authMessage)
  if (message === null) return null
  const close = () => apps.closeAuthorization()
  return (
    <Dialog
      open
      onOpenChange={close}
      width={420}
      title="授权登录"
      description={message}
      footer={
        <Button variant="primary" onClick={close}>
          完成登录
        </Button>
      }
    />
  )
}

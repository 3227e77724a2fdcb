/*
 * Shows the version in use with an update button, and the contact channels below. Version, update
 * status and download progress are all read from `updateStore`, so the section holds no state of
 * its own. The one button checks, shows progress or installs, depending on what the store says.
 */
import { useCallback } from 'react'
import { appToast } from '../../shell/feedback/toast'
import { usePageState } from '../../shell/stores/page-store'
import { updateStore } from '../../shell/stores/update-store'
import { Button } from '../../ui'
import { ContactChannels } from '../window/contact-channels'
import { useUpdateCheck } from '../window/use-update-check'

export function AboutSection() {
  const version = usePageState(updateStore, ({ currentVersion }) => currentVersion)
  return (
    <div className="divide-y px-4">
      <div className="flex items-center justify-between gap-6 py-3.5">
        <div>
          <h2 className="font-medium">当前版本</h2>
          <p className="mt-0.5 text-muted-foreground text-xs tabular-nums">{version || '-'}</p>
        </div>
        <UpdateButton />
      </div>
      <div className="flex items-start justify-between gap-6 py-3.5">
        <div>
          <h2 className="font-medium">联系我们</h2>
          <p className="mt-0.5 text-muted-foreground text-xs">扫码添加钉钉或关注微信公众号</p>
        </div>
        <ContactChannels />
      </div>
    </div>
  )
}

function UpdateButton() {
  const { status, downloadProgress } = usePageState(updateStore)
  const { canCheckUpdate, canInstallUpdate } = updateStore
  // The empty dependency list keeps the same callback across renders; it uses nothing from the
  // render, so it cannot go stale.
  const check = useUpdateCheck(
    useCallback(outcome => {
      // An update that was found shows in this button.
      if (outcome === 'not-available') appToast.success('当前已经是最新版本了')
    }, []),
  )
  const checking = status === 'checking'
  // A missing or NaN percent counts as 0; the rest is held within 0 to 100 and rounded down, so
  // 99.8 shows as 99 and 130 as 100.
  const percent = Math.floor(Math.min(100, Math.max(0, downloadProgress.percent || 0)))
  return (
    <Button
      variant={canInstallUpdate ? 'primary' : 'plain'}
      loading={checking}
      disabled={!checking && !canCheckUpdate && !canInstallUpdate}
      onClick={canInstallUpdate ? () => updateStore.installUpdate() : check}
    >
      {status === 'downloading'
        ? `下载中 ${percent}%`
        : canInstallUpdate
          ? '立即安装'
          : checking
            ? '检查中…'
            : '检查更新'}
    </Button>
  )
}

/*
 * Puts a small button into the header as soon as the update store knows of a newer version, and
 * behind it a dialog whose text, progress bar and footer follow the store's status. The inner
 * component is mounted only while there is an update, so whether the dialog is open is forgotten
 * when the update goes away. The dialog doesn't start the download; it shows how far it is and
 * offers to install once the status is 'downloaded'.
 */
import { CloudDownload } from 'lucide-react'
import { useState } from 'react'
import { usePageState } from '../../shell/stores/page-store'
import { updateStore } from '../../shell/stores/update-store'
import { Button, Dialog, Progress } from '../../ui'

/** A button in the header while a newer version is known. What it opens follows the download. */
export function AppUpdateNotice() {
  // The answer is a property of the store, not a field of its state, so the selector ignores what
  // it is handed.
  const hasUpdate = usePageState(updateStore, () => updateStore.hasAvailableUpdate)
  return hasUpdate && <UpdateNotice />
}

function UpdateNotice() {
  const [open, setOpen] = useState(false)
  // The percentage is rounded down for the bar: 99.7 shows as 99, so 100 appears only when the
  // download has reached it.
  const { status, currentVersion, downloadProgress } = usePageState(updateStore)
  const { latestVersion } = updateStore
  return (
    <>
      <Button
        size="sm"
        icon={<CloudDownload />}
        className="h-6 min-w-0 px-2 text-brand-text text-xs"
        onClick={() => setOpen(true)}
      >
        新版本
      </Button>
      <Dialog
        open={open}
        onOpenChange={setOpen}
        title="应用更新"
        width={400}
        footer={
          status === 'downloaded' && (
            <>
              <Button onClick={() => setOpen(false)}>稍后</Button>
              <Button variant="primary" onClick={() => updateStore.installUpdate()}>
                立即安装
              </Button>
            </>
          )
        }
      >
        <dl className="grid grid-cols-[auto_1fr] gap-x-6 gap-y-1.5">
          <dt className="text-muted-foreground">当前版本</dt>
          <dd className="tabular-nums">{currentVersion || '-'}</dd>
          {latestVersion && (
            <>
              <dt className="text-muted-foreground">更新版本</dt>
              <dd className="font-medium tabular-nums">{latestVersion}</dd>
            </>
          )}
        </dl>
        <p className="mt-4">
          {status === 'downloading' && '正在下载更新包，请稍候。'}
          {status === 'downloaded' && '更新已下载完成，点击下方按钮后应用将重启并安装新版本。'}
          {status === 'available' && '检测到新版本，正在准备下载更新包。'}
        </p>
        {status === 'downloading' && (
          <Progress className="mt-3" label="更新下载进度" value={Math.floor(downloadProgress.percent)} />
        )}
      </Dialog>
    </>
  )
}

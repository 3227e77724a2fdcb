/*
 * Tells the user that Chrome is missing, and offers the download page and a new check. Whether the
 * dialog is open is kept in the Chrome store, and both cancelling and a successful check write it
 * there through the same setter. The check comes from a hook that reports its own outcome in a
 * toast, so the dialog only has to decide whether it closes.
 */
import { CircleAlert, Download, ExternalLink, RefreshCw } from 'lucide-react'
import { appToast } from '../../shell/feedback/toast'
import { chromeEnvironmentStore } from '../../shell/stores/chrome-environment-store'
import { usePageState } from '../../shell/stores/page-store'
import { Button, cn, Dialog } from '../../ui'
import { useChromeCheck } from './use-chrome-check'

const setOpen = (open: boolean) => chromeEnvironmentStore.setDialogOpen(open)

/**
 * Leaves the dialog open, because the user comes back to it after installing and presses the
 * button that the toast names.
 */
function download() {
  chromeEnvironmentStore.openDownloadPage()
  appToast.info('已在浏览器打开 Chrome 官方下载页面，安装后请点击“重新检测”')
}

/** Shown when a run needs Chrome and finds none. The user starts the run again himself. */
export function ChromeMissingDialog() {
  const open = usePageState(chromeEnvironmentStore, ({ dialogOpen }) => dialogOpen)
  // `checking` holds from the click until the answer and disables all three buttons, so no second
  // check can be started from here meanwhile.
  const { checking, recheck } = useChromeCheck('已成功检测到 Google Chrome 浏览器！')
  return (
    <Dialog
      open={open}
      onOpenChange={setOpen}
      busy={checking}
      width={460}
      title={
        <span className="flex items-center gap-2">
          <CircleAlert className="size-5 shrink-0 text-warning" />
          需要安装 Google Chrome 浏览器
        </span>
      }
      description="当前功能涉及网页自动化操作，检测到您的系统尚未安装Google Chrome 浏览器。"
      footer={
        <>
          <Button disabled={checking} onClick={() => setOpen(false)}>
            取消
          </Button>
          <Button
            disabled={checking}
            icon={<RefreshCw className={cn(checking && 'animate-spin')} />}
            onClick={async () => {
              // A check that failed or found nothing gives false, and the dialog stays for another
              // try.
              if (await recheck()) setOpen(false)
            }}
          >
            重新检测
          </Button>
          <Button variant="primary" disabled={checking} icon={<Download />} onClick={download}>
            下载 Chrome
            <ExternalLink className="size-3.5! opacity-80" />
          </Button>
        </>
      }
    >
      <div className="rounded-lg bg-foreground-3 px-3.5 py-3">
        <p className="flex items-baseline justify-between gap-3">
          <span className="font-medium">官方下载渠道</span>
          <span className="text-muted-foreground text-xs">中国大陆直连</span>
        </p>
        <p className="mt-1 text-muted-foreground">
          点击下方按钮将打开 Chrome 官网，下载并完成安装后，点击“重新检测”即可继续使用。
        </p>
      </div>
    </Dialog>
  )
}

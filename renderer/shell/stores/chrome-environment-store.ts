import type { ChromeEnvironmentInfo } from '../../../common/apps/chrome-environment'
import { browserEnvironment } from '../../../common/ipc/channels/system'
import { installationSettings, pageGlobals } from '../bridge/bridge'
import { call } from '../bridge/call'
import { PageStore } from './page-store'

export interface ChromeEnvironmentState {
  info: ChromeEnvironmentInfo
  loading: boolean
  /** The dialog that says that Chrome is missing. */
  dialogOpen: boolean
  /** Whether a check has ever succeeded. Until then Chrome counts as installed. */
  hasChecked: boolean
}

/** Whether this machine has the Chrome that apps run in. */
export class ChromeEnvironmentStore extends PageStore<ChromeEnvironmentState> {
  constructor() {
    super({
      info: {
        installed: true,
        executablePath: null,
        version: null,
        downloadUrl: installationSettings().chromeDownloadUrl,
      },
      loading: false,
      dialogOpen: false,
      hasChecked: false,
    })
  }

  start() {
    void this.checkEnvironment()
  }

  async checkEnvironment(): Promise<ChromeEnvironmentInfo> {
    this.set(next => {
      next.loading = true
    })
    try {
      const { installed, executablePath, version, downloadUrl } = await call(browserEnvironment.get)
      this.set(next => {
        next.info = {
          installed,
          executablePath,
          version,
          downloadUrl: downloadUrl || installationSettings().chromeDownloadUrl,
        }
        next.hasChecked = true
        if (installed) next.dialogOpen = false
      })
    } catch (error) {
      console.error('Check Chrome error:', error)
    }
    this.set(next => {
      next.loading = false
    })
    return this.state.info
  }

  /** Ask before each run. A missing Chrome is looked for again, since the user may have installed it meanwhile. */
  async ensureChromeReady(): Promise<boolean> {
    const { hasChecked, loading, info } = this.state
    const { installed } = hasChecked && !loading && info.installed ? info : await this.checkEnvironment()
    if (!installed) this.setDialogOpen(true)
    return installed
  }

  openDownloadPage() {
    const url = this.state.info.downloadUrl
    const { api } = pageGlobals()
    if (api) void api.openExternal(url)
    else window.open(url, '_blank', 'noopener')
  }

  setDialogOpen(open: boolean) {
    this.set(next => {
      next.dialogOpen = open
    })
  }
}

export const chromeEnvironmentStore = new ChromeEnvironmentStore()

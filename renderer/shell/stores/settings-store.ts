import { type ApplicationSettings, SETTING_DEFAULTS } from '../../../common/apps/account'
import { pushes } from '../../../common/ipc/channels/pushes'
import { mainWindow, settings, workspaceFolders } from '../../../common/ipc/channels/system'
import type { Outcome } from '../../../common/ipc/contract'
import { call, onPush } from '../bridge/call'
import { PageStore } from './page-store'

export interface SettingsState {
  settingData: ApplicationSettings
  /** The question whether closing the window ends the program. */
  closeConfirmModalVisible: boolean
  /** Without a tray, closing the window quits, whatever is stored. */
  hasTray: boolean
  /** Whether the first load has begun. */
  initialized: boolean
}

/** The pages' copy of the application's settings. */
export class SettingsStore extends PageStore<SettingsState> {
  /** What the user changed here. It is newer than an answer that was on its way meanwhile. */
  private readonly changed: Partial<ApplicationSettings> = {}

  constructor() {
    super({
      settingData: { ...SETTING_DEFAULTS, workspace_root_path: '', data_dir: '' },
      closeConfirmModalVisible: false,
      hasTray: false,
      initialized: false,
    })
  }

  start() {
    void this.initialize()
    const setHasTray = (hasTray: boolean) => this.set(next => void Object.assign(next, { hasTray }))
    onPush(pushes.trayChanged, setHasTray)
    onPush(pushes.closeRequested, () => this.setCloseConfirmModalVisible(true))
    call(mainWindow.hasTray).then(setHasTray, error => console.error('Load tray state error:', error))
  }

  async initialize() {
    if (this.state.initialized) return
    this.set(next => {
      next.initialized = true
    })
    try {
      const loaded = await call(settings.get, { type: 'get' })
      this.set(({ settingData }) => void Object.assign(settingData, loaded, this.changed))
    } catch (error) {
      console.error('Load settings error:', error)
    }
  }

  setExitShowToast(exit_show_toast: boolean) {
    return this.saveSettings({ exit_show_toast })
  }

  setMinimizeToTray(minimize_to_tray: boolean) {
    return this.saveSettings({ minimize_to_tray })
  }

  /** Everything in the old folder moves along. */
  async changeWorkspaceRootPath(newRootPath: string) {
    return this.keepFolders(await call(workspaceFolders.changeRoot, { newRootPath }))
  }

  /** Runs that are there keep their data in the old folder. */
  async changeDataDir(newDataDir: string) {
    return this.keepFolders(await call(workspaceFolders.changeDataFolder, { newDataDir }))
  }

  /** Deletes everything in the folder of the partners. */
  async clearWorkspaceRoot() {
    return this.keepFolders(await call(workspaceFolders.clearRoot))
  }

  setCloseConfirmModalVisible(visible: boolean) {
    this.set(next => {
      next.closeConfirmModalVisible = visible
    })
  }

  /** The program has stored them already. */
  private keepFolders<Fields extends { setting: ApplicationSettings }>(reply: Outcome<Fields>) {
    if (!reply.success) throw new Error(reply.error)
    const { workspace_root_path, data_dir } = reply.setting
    Object.assign(this.changed, { workspace_root_path, data_dir })
    this.set(next => void Object.assign(next.settingData, { workspace_root_path, data_dir }))
    return reply
  }

  /** Stores only what changed: the folders belong to operations that move them. Done when the program has it. */
  private async saveSettings(change: Partial<typeof SETTING_DEFAULTS>) {
    Object.assign(this.changed, change)
    this.set(next => void Object.assign(next.settingData, change))
    try {
      await call(settings.set, { type: 'set', data: change })
    } catch (error) {
      console.error('Save settings error:', error)
    }
  }
}

export const settingsStore = new SettingsStore()

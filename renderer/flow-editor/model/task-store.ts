import { OptionType, type TaskSchema } from '../../../common/apps/task-document'
import type { AppInfo } from '../../../common/cloud/apps'
import type { GlobalParam, RunConfig } from '../../../common/run-params'
import type { NewApp } from '../../shell/stores/app-manage'
import { PageStore } from '../../shell/stores/page-store'
import { settingsStore } from '../../shell/stores/settings-store'
import type { WorkspaceItem } from '../../shell/stores/workspace-store'
import { resolveWorkspaceChromeUserDataPath } from '../../shell/workspace-folders'
import { completeAppInfo, fetchApp, releaseApp, uploadDocument } from './app-roads'
import {
  buildTaskDocument,
  collectOutputParameters,
  readTaskDocument,
  type StoredTask,
  type TaskFields,
  withSyncedVariables,
} from './build-document'
import { flowStore } from './flow-store'
import { nodeChangesFor } from './input-variables'
import { followVariables } from './manifest-inputs'
import { isLive, runsInDrissionPage } from './node-rules'

export interface TrialPartner {
  wkpCode: string
  wkpName: string
  ownerDir: string
}

export interface TaskState extends TaskFields {
  appInfo: AppInfo
  /** The variables for which the app's manifest was written. */
  manifestVariables: GlobalParam[]
  /** Whether the app exists in the cloud. */
  isEditMode: boolean
  /** Here `ownerDir` is the partner's Chrome profile. */
  workspaceList: TrialPartner[]
  /** The profile in which steps are tried; empty until one is chosen. */
  currentWkpDir: string
}

type HeaderFields = Pick<
  TaskFields,
  'name' | 'links' | 'baseUrl' | 'desc' | 'version' | 'versionDesc' | 'saveName' | 'outputFormat'
>

function blankTask(): TaskState {
  const appInfo = completeAppInfo({})
  const visit = { isEditMode: false, workspaceList: [], currentWkpDir: '' }
  return { ...readTaskDocument({}, appInfo), appInfo, manifestVariables: [], ...visit }
}

/** Everything of the open app but its steps. */
export class TaskStore extends PageStore<TaskState> {
  /** Tells an answer for this visit of the editor from one for an earlier visit. */
  private visit = 0

  constructor() {
    super(blankTask())
  }

  get currentWkpCode(): string {
    const { workspaceList, currentWkpDir } = this.state
    return workspaceList.find(({ ownerDir }) => ownerDir === currentWkpDir)?.wkpCode ?? ''
  }

  reset() {
    this.visit += 1
    this.change(blankTask())
    flowStore.reset()
  }

  /** A new app begins by opening its page. */
  startTask({ name, url }: NewApp) {
    const address = url || 'about:blank'
    flowStore.addElement(OptionType.OPEN_PAGE, { url: address, links: address })
    this.setAppInfo({ name })
    this.change({ name, url: address, links: address, baseUrl: address })
  }

  setWorkspaceList(partners: readonly Pick<WorkspaceItem, keyof TrialPartner>[]) {
    const root = settingsStore.state.settingData.workspace_root_path
    const workspaceList = partners.map(({ wkpCode, wkpName, ownerDir }) => ({
      wkpCode,
      wkpName,
      ownerDir: resolveWorkspaceChromeUserDataPath(ownerDir, root),
    }))
    this.change({ workspaceList })
  }

  setCurrentWkpDir(currentWkpDir: string) {
    this.change({ currentWkpDir })
  }

  setHeader(fields: Partial<HeaderFields>) {
    this.change(fields)
  }

  setUrl(url: string) {
    this.change({ url, links: this.state.links || url })
  }

  /** Where the flow begins: another page also goes into the step that opens the first one. */
  setStartPage(address: string) {
    const opening = flowStore.state.nodeList
      .filter(node => isLive(node) && node.option === OptionType.OPEN_PAGE && !node.parameters.useLoop)
      .sort((one, other) => one.id - other.id)[0]
    if (address !== this.state.baseUrl && opening) {
      flowStore.updateNodeParameters(opening.index, { url: address, links: address })
      flowStore.bumpFormVersion()
    }
    this.change({ baseUrl: address })
  }

  setAppInfo(fields: Partial<AppInfo>) {
    this.set(next => Object.assign(next.appInfo, fields))
  }

  /** With the inputs as the flow has them now. */
  currentManifest(): string {
    const { appInfo, manifestVariables } = this.state
    const { globalParams } = withSyncedVariables(flowStore.state.nodeList, this.state)
    return followVariables(appInfo.manifest, manifestVariables, globalParams)
  }

  setManifest(manifest: string) {
    this.setAppInfo({ manifest })
    this.change({ manifestVariables: this.state.globalParams })
  }

  setRunConfig(fields: Partial<RunConfig>) {
    this.set(next => Object.assign(next.runConfig, fields))
  }

  /** Here the nodes win: the variables get their values. */
  syncInputVariables() {
    this.change(withSyncedVariables(flowStore.state.nodeList, this.state))
    this.applyNodeInputGlobalsToGraph()
  }

  /** Here the variables win: the nodes get their values. */
  setGlobalParams(globalParams: GlobalParam[]) {
    this.change({ globalParams })
    this.applyNodeInputGlobalsToGraph()
  }

  addGlobalParam(param: GlobalParam) {
    this.set(next => next.globalParams.push(param))
  }

  removeGlobalParam(id: string) {
    this.change({ globalParams: this.state.globalParams.filter(param => param.id !== id) })
  }

  collectParameters() {
    this.syncInputVariables()
    this.change({ outputParameters: collectOutputParameters(flowStore.state.nodeList) })
  }

  getDrissionPageUnsupportedNodes() {
    return flowStore.state.nodeList.filter(node => isLive(node) && !runsInDrissionPage(node))
  }

  exportTask(): TaskSchema {
    this.syncInputVariables()
    return buildTaskDocument(flowStore.state.nodeList, this.state, new Date())
  }

  /** A document without a flow that can be walked fails, and nothing changes. */
  loadTask(document: StoredTask, appInfo: AppInfo) {
    const fields = readTaskDocument(document, appInfo)
    flowStore.loadTask(document.graph ?? [])
    this.change({ ...fields, appInfo, isEditMode: appInfo.appCode !== '' })
    this.syncInputVariables()
  }

  /** An app that arrives after a reset is dropped. */
  async fetchTask({ appCode }: { appCode: string }) {
    const { visit } = this
    try {
      const { document, appInfo } = await fetchApp(appCode)
      if (visit !== this.visit) return
      this.loadTask(document, appInfo)
      this.change({ manifestVariables: this.state.globalParams })
    } catch (error) {
      console.error('Fetch task failed:', error)
      throw error
    }
  }

  /** Reads the store only before the first wait: the page may be left, and the store reset, meanwhile. */
  async saveTask() {
    const { visit } = this
    try {
      const appInfo = await uploadDocument(this.exportTask(), this.state.appInfo)
      if (visit === this.visit) this.change({ appInfo })
      await releaseApp(appInfo)
    } catch (error) {
      console.error('Save task failed:', error)
      throw error
    }
  }

  private applyNodeInputGlobalsToGraph() {
    const changes = nodeChangesFor(flowStore.state.nodeList, this.state.globalParams)
    for (const [index, parameters] of changes) flowStore.updateNodeParameters(index, parameters)
    if (changes.size > 0) flowStore.bumpFormVersion()
  }

  private change(fields: Partial<TaskState>) {
    this.set(next => Object.assign(next, fields))
  }
}

export const taskStore = new TaskStore()

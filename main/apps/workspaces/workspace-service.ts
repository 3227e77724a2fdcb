/*
 * This code checks and carries out folder operations on the partners' workspaces and passes the
 * synced lists on to the cache. Folder operations run inside one wrapper that turns thrown errors
 * into failure records, so their checks simply throw. The two sync methods stand outside it and
 * reject instead. After a list is stored, they tell listeners through a shared emitter, and new
 * partners are given ports. The workspace root is read from the settings on each call, so a change
 * of it takes effect at once.
 */
import { mkdir } from 'node:fs/promises'
import { dirname, resolve } from 'node:path'
import type { ApplicationSettings } from '../../../common/apps/account'
import type {
  WorkspaceAppChanges,
  WorkspaceCacheAppInstance,
  WorkspaceCacheWorkspace,
} from '../../../common/apps/workspace-apps'
import { EventEmitter } from '../../../common/event-emitter'
import type { SettingsRepository } from '../../account/settings-repository'
import { isPathWithinDirectoryForCreation } from '../../store/path-containment'
import {
  clearWorkspaceRootContents,
  createWorkspaceFolder,
  deleteDirectory,
  holdsMoreThanWorkspaces,
  migrateWorkspaceRootContents,
} from './local-workspace-storage'
import type { WorkspaceRemoteDebugPortService } from './remote-debug-ports'
import { inChineseOrder } from './toolset-revision'
import type { WorkspaceCacheRepository } from './workspace-cache-repository'
import { resolveWorkspaceLocalPath } from './workspace-paths'

/**
 * The codes are the sorted keys of revisions. The service sends this only when at least one
 * partner changed, so a listener never gets an empty list.
 */
export interface WorkspaceAppsChanged {
  wkpCodes: string[]
  reason: 'sync-app-instances'
  revisions: WorkspaceAppChanges
}
type ChangeListener = (change: WorkspaceAppsChanged) => void

type Failure = { success: false; error: string }

/** The partners' folders on this machine, and the way in for the cloud's lists of partners and apps. */
export class WorkspaceService {
  private readonly events = new EventEmitter()

  constructor(
    private readonly settings: SettingsRepository,
    private readonly cache: WorkspaceCacheRepository,
    private readonly ports: WorkspaceRemoteDebugPortService,
    /** Whether a Chrome works with a profile below the workspace root. Moving it then would break its logins. */
    private readonly areProfilesInUse: () => boolean,
  ) {}

  on(event: 'workspaceAppsChanged', listener: ChangeListener): void {
    this.events.on(event, listener)
  }

  off(event: 'workspaceAppsChanged', listener: ChangeListener): void {
    this.events.off(event, listener)
  }

  /** After each list of partners from the cloud, changed or not. */
  onWorkspacesSynced(listener: () => void): void {
    this.events.on('workspacesSynced', listener)
  }

  async createWorkspaceFolder(
    rootPath: string,
  ): Promise<{ success: true; folderName: string } | (Failure & { folderName: '' })> {
    const result = await attempt('创建本地工作区目录失败', async () => ({
      folderName: await createWorkspaceFolder(rootPath),
    }))
    // The failure also carries a folderName, an empty one, so the field can be read without first
    // looking at success.
    return result.success ? result : { ...result, folderName: '' }
  }

  deleteWorkspaceFolder(
    ownerDir: string | null,
  ): Promise<{ success: true; removed: boolean; folderPath: string } | Failure> {
    return attempt('删除本地工作区目录失败', async () => {
      if (!ownerDir?.trim()) throw new Error('缺少本地工作区目录，无法删除本地文件夹')
      const root = this.workspaceRoot()
      if (!root) throw new Error('当前未配置工作空间根目录，无法删除本地文件夹')
      // A relative directory is joined to the root, an absolute one stays. Resolving removes '.'
      // and '..', so the checks below compare the folder that would really be deleted.
      const folderPath = resolve(resolveWorkspaceLocalPath(ownerDir, root))
      const unsafe = '本地工作区目录不安全，已取消删除'
      // Refuses the root itself, which '.' leads to, and the top of a file system, which is its
      // own parent.
      if (folderPath === root || dirname(folderPath) === folderPath) throw new Error(unsafe)
      if (!isPathWithinDirectoryForCreation(folderPath, root)) {
        throw new Error('本地工作区目录不在工作空间根目录内，已取消删除')
      }
      // A folder can lie inside the root and still hold the user's home or the application's data,
      // if the root was set that high. So being contained is not enough.
      if (await holdsMoreThanWorkspaces(folderPath)) throw new Error(unsafe)
      return { removed: await deleteDirectory(folderPath), folderPath }
    })
  }

  changeWorkspaceRoot(
    newRootPath: string,
  ): Promise<{ success: true; setting: ApplicationSettings; movedEntries: number } | Failure> {
    return attempt('工作空间根目录迁移失败', async () => {
      if (!newRootPath?.trim()) throw new Error('新根目录不能为空')
      this.refuseWhileProfilesAreInUse()
      const newRoot = resolve(newRootPath.trim())
      const oldRoot = this.workspaceRoot()
      // The move comes before the new setting is stored. If it throws, the settings still name the
      // old root. Without an old root there is nothing to move.
      const movedEntries = oldRoot ? await migrateWorkspaceRootContents(oldRoot, newRoot) : 0
      const setting = this.settings.setSetting({ workspace_root_path: newRoot })
      this.cache.rebaseWorkspaceRoots()
      return { setting, movedEntries }
    })
  }

  /** Runs keep their data where it is; only later ones use the new folder. */
  changeDataDir(
    newDataDir: string,
  ): Promise<{ success: true; setting: ApplicationSettings; movedEntries: 0 } | Failure> {
    return attempt('数据目录修改失败', async () => {
      if (!newDataDir?.trim()) throw new Error('新数据目录不能为空')
      const dataDir = resolve(newDataDir.trim())
      // Creating the folder first means that a path which cannot be created is refused before the
      // setting changes.
      await mkdir(dataDir, { recursive: true })
      return { setting: this.settings.setSetting({ data_dir: dataDir }), movedEntries: 0 as const }
    })
  }

  clearWorkspaceRootContents(): Promise<
    { success: true; removedEntries: number; setting: ApplicationSettings } | Failure
  > {
    return attempt('清理工作空间根目录失败', async () => {
      const root = this.workspaceRoot()
      if (!root) throw new Error('当前未配置工作空间根目录')
      // Has to come before the deletion, since a running Chrome would lose the profile it is
      // working with.
      this.refuseWhileProfilesAreInUse()
      return { removedEntries: await clearWorkspaceRootContents(root), setting: this.settings.getSetting() }
    })
  }

  /** Fails when a partner gets no port; the partners themselves are stored by then. */
  async syncWorkspaceCacheWorkspaces(workspaces: readonly WorkspaceCacheWorkspace[]): Promise<{ success: true }> {
    await this.cache.syncWorkspaces(workspaces)
    // Sent before the ports are assigned, so listeners hear of the stored list even when a partner
    // gets no port and the call then rejects.
    this.events.emit('workspacesSynced')
    await this.ports.ensureWorkspacePorts(workspaces.map(workspace => workspace.wkpCode))
    return { success: true }
  }

  async syncWorkspaceCacheAppInstances(instances: readonly WorkspaceCacheAppInstance[]): Promise<{ success: true }> {
    const revisions = await this.cache.syncAppInstances(instances)
    const wkpCodes = inChineseOrder(Object.keys(revisions))
    const change: WorkspaceAppsChanged = { wkpCodes, reason: 'sync-app-instances', revisions }
    // The cache reports only partners whose apps changed. A list that changes nothing sends no
    // event.
    if (wkpCodes.length > 0) this.events.emit('workspaceAppsChanged', change)
    return { success: true }
  }

  private workspaceRoot(): string {
    const root = this.settings.getSetting().workspace_root_path.trim()
    // An empty setting has to stay empty, because resolve('') would give the current working
    // directory and the callers would take that for the root.
    return root && resolve(root)
  }

  private refuseWhileProfilesAreInUse(): void {
    if (this.areProfilesInUse()) throw new Error('有应用正在运行或工作区浏览器已打开，请先停止应用并关闭浏览器')
  }
}

/** Every folder operation answers the page with a record; none of them throws. */
async function attempt<T extends object>(
  fallback: string,
  operation: () => Promise<T>,
): Promise<({ success: true } & T) | Failure> {
  // The await inside the try is what catches a rejected operation. An error without a message, or
  // a thrown value that is not an Error, yields the fallback text.
  try {
    return { success: true, ...(await operation()) }
  } catch (error) {
    return { success: false, error: (error instanceof Error && error.message) || fallback }
  }
}

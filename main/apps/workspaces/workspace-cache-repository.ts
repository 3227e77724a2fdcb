import type {
  BusinessAppInstance,
  BusinessWorkspace,
  WorkspaceAppChanges,
  WorkspaceCacheAppInstance,
  WorkspaceCacheWorkspace,
} from '../../../common/apps/workspace-apps'
import type { DatabaseRuntime } from '../../store/database-runtime'
import { type InstalledApp, readAppInstances, readInstalledApps } from './app-instance-rows'
import { syncAppInstances } from './app-instance-sync'
import { rebaseWorkspaceRoots, syncWorkspaces } from './workspace-sync'

/** A partner that is gone from the cloud keeps its row, with its port, in case it comes back. */
const IS_PRESENT = "workspace_kind = 'business' AND status <> 'deleted'"
const LIST_OWNER = 'business_workspace_list_owner'

/** The cloud's digital partners and their apps as last listed, for everybody who needs them without asking the cloud. */
export class WorkspaceCacheRepository {
  private lastSync: Promise<unknown> = Promise.resolve()

  constructor(
    private readonly database: DatabaseRuntime,
    /** Where the user finds the folders of the partners. */
    private readonly deliveryRoot: string,
    /** Who is signed in. */
    private readonly principalId: () => string = () => '',
  ) {}

  syncWorkspaces(workspaces: readonly WorkspaceCacheWorkspace[]): Promise<void> {
    const account = this.principalId()
    return this.inOrder(async () =>
      this.database.transaction(connection => {
        syncWorkspaces(connection, workspaces, this.deliveryRoot)
        connection.prepare(`UPDATE workspaces SET account_id = ? WHERE ${IS_PRESENT}`).run(account)
        connection
          .prepare('INSERT OR REPLACE INTO app_meta (key, value_json, updated_at) VALUES (?, ?, ?)')
          .run(LIST_OWNER, JSON.stringify(account), Date.now())
      }),
    )
  }

  /** For a sign-in: another account's partners are gone until that account lists them again. */
  forgetOtherAccounts(): void {
    this.database.transaction(connection =>
      connection
        .prepare(
          `UPDATE workspaces SET status = 'deleted', deleted_at = @now, updated_at = @now
           WHERE ${IS_PRESENT} AND account_id <> @account`,
        )
        .run({ now: Date.now(), account: this.principalId() }),
    )
  }

  /** For a moved workspace root. The folders with the user's files stay where they are. */
  rebaseWorkspaceRoots(): void {
    this.database.transaction(connection => rebaseWorkspaceRoots(connection, this.deliveryRoot))
  }

  syncAppInstances(instances: readonly WorkspaceCacheAppInstance[]): Promise<WorkspaceAppChanges> {
    return this.inOrder(() => syncAppInstances(this.database, instances))
  }

  /** Pages send both lists at once, and the apps need the partners. */
  private inOrder<T>(sync: () => Promise<T>): Promise<T> {
    const result = this.lastSync.then(sync)
    this.lastSync = result.catch(() => undefined)
    return result
  }

  getWorkspace(wkpCode: string): BusinessWorkspace | null {
    return this.readWorkspaces('id = ?', wkpCode)[0] ?? null
  }

  /** The one updated last comes first. */
  getWorkspaces(): BusinessWorkspace[] {
    return this.readWorkspaces('TRUE')
  }

  hasWorkspace(wkpCode: string): boolean {
    return this.getWorkspace(wkpCode) !== null
  }

  /** True from another account's sign-in until its first list. */
  isOfAnotherAccount(): boolean {
    const query = 'SELECT 1 FROM app_meta WHERE key = ? AND value_json <> ?'
    return this.exists(query, LIST_OWNER, JSON.stringify(this.principalId()))
  }

  getOwnerDir(wkpCode: string): string | null {
    return this.getWorkspace(wkpCode)?.ownerDir ?? null
  }

  /** False until the cloud's list arrived for the first time: before that a missing partner proves nothing. */
  hasAnyWorkspace(): boolean {
    return this.exists("SELECT 1 FROM app_meta WHERE key = 'business_workspace_sync_completed' AND value_json = 'true'")
  }

  getAppInstances(): BusinessAppInstance[] {
    return this.database.read(connection => readAppInstances(connection))
  }

  getInstalledApps(): InstalledApp[] {
    return this.database.read(readInstalledApps)
  }

  getAppInstancesByWorkspace(wkpCode: string): BusinessAppInstance[] {
    return this.database.read(connection => readAppInstances(connection, wkpCode))
  }

  hasAppInstance(appCode: string, wkpCode: string): boolean {
    const query = "SELECT 1 FROM app_instances WHERE app_id = ? AND workspace_id = ? AND status = 'available'"
    return this.exists(query, appCode, wkpCode)
  }

  /** Whether the account has made the app itself. One from the store is a stranger's. */
  isOwnApp(appCode: string, wkpCode: string): boolean {
    const query = 'SELECT 1 FROM app_instances WHERE app_id = ? AND workspace_id = ? AND source = 0'
    return !this.isOfAnotherAccount() && this.exists(query, appCode, wkpCode)
  }

  getAppManifest(appCode: string): StoredManifest | null {
    const query = 'SELECT manifest_json AS manifest, version FROM apps WHERE id = ? AND manifest_json IS NOT NULL'
    return this.database.read(connection => connection.prepare<[string], StoredManifest>(query).get(appCode)) ?? null
  }

  setRemoteDebugPort(wkpCode: string, port: number): void {
    if (!Number.isSafeInteger(port) || port <= 0) throw new Error('remoteDebugPort must be a positive integer')
    const { changes } = this.database.transaction(connection =>
      connection
        .prepare(`UPDATE workspaces SET remote_debug_port = ?, updated_at = ? WHERE id = ? AND ${IS_PRESENT}`)
        .run(port, Date.now(), wkpCode),
    )
    if (changes === 0) throw new Error(`Workspace not found: ${wkpCode}`)
  }

  findWorkspacesByRemoteDebugPort(port: number): BusinessWorkspace[] {
    return this.readWorkspaces('remote_debug_port = ?', port)
  }

  listAssignedRemoteDebugPorts(): number[] {
    const query = `SELECT DISTINCT remote_debug_port FROM workspaces
                   WHERE remote_debug_port IS NOT NULL AND ${IS_PRESENT} ORDER BY remote_debug_port`
    return this.database.read(connection => connection.prepare<[], number>(query).pluck().all())
  }

  private readWorkspaces(condition: string, ...values: (string | number)[]): BusinessWorkspace[] {
    const query = `SELECT id AS wkpCode, name AS wkpName, icon_url AS wkpIcon, owner_dir AS ownerDir,
                          remote_debug_port AS remoteDebugPort, updated_at AS updatedAt
                   FROM workspaces WHERE ${IS_PRESENT} AND ${condition} ORDER BY updated_at DESC, id`
    type Row = Omit<BusinessWorkspace, 'updatedAt'> & { updatedAt: number }
    return this.database
      .read(connection => connection.prepare<typeof values, Row>(query).all(...values))
      .map(row => ({ ...row, updatedAt: new Date(row.updatedAt).toISOString() }))
  }

  private exists(query: string, ...values: string[]): boolean {
    return this.database.read(connection => connection.prepare(query).get(...values)) !== undefined
  }
}

interface StoredManifest {
  /** JSON text */
  manifest: string
  version: string | null
}

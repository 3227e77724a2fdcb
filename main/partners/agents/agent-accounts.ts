import { type AuthProfile, resolveAuthPrincipalId, resolveLocalPrincipalId } from '../../../common/apps/account'
import { log } from '../../logging/product-log'
import type { DatabaseRuntime } from '../../store/database-runtime'
import type { FileAssetService } from '../../store/file-assets/file-asset-service'
import { agentFolder, agentId } from './agent-rows'

interface OwnerlessAgent {
  id: string
  slug: string
  /** 1 when partners use it that may belong to another account. */
  isAwaited: number
}

interface StoredFile {
  relativePath: string
  fileAssetId: string
  mimeType: string | null
}

/** Each account on the computer has its own agents, whatever the others have called theirs. */
export class AgentAccounts {
  constructor(
    private readonly database: DatabaseRuntime,
    private readonly files: FileAssetService,
    private readonly profile: () => AuthProfile | null,
  ) {}

  /** Whose agents are read and written at this moment. */
  current(): string {
    const profile = this.profile()
    const account = resolveAuthPrincipalId(profile)
    if (account) this.claim(account)
    return resolveLocalPrincipalId(profile)
  }

  /**
   * Agents of older versions have no account. The one whose partners use an agent gets it, or else whoever signs in
   * first. While another account's partners may need it too, this one gets a copy. Partners removed long ago may be
   * anybody's: they count as this account's too while no other one is known.
   */
  private claim(account: string): void {
    const ownerless = this.database.read(connection =>
      connection
        .prepare<{ account: string }, OwnerlessAgent>(
          `WITH users AS (
             SELECT DISTINCT agent_slug AS slug, nullif(account_id, 'local-user') AS account
             FROM workspace_agent_bindings JOIN workspaces ON workspaces.id = workspace_id
           ), others AS (
             SELECT 1 FROM (SELECT account_id FROM workspaces UNION SELECT account_id FROM runnable_agents)
             WHERE account_id NOT IN (@account, 'local-user')
           ), found AS (
             SELECT id, slug, created_at,
               EXISTS (
                 SELECT 1 FROM users WHERE users.slug = agent.slug
                   AND (users.account = @account OR (users.account IS NULL AND NOT EXISTS (SELECT 1 FROM others)))
               ) AS isUsed,
               EXISTS (
                 SELECT 1 FROM users WHERE users.slug = agent.slug AND users.account IS NOT @account AND NOT EXISTS (
                   SELECT 1 FROM runnable_agents own WHERE own.slug = agent.slug AND own.account_id = users.account
                 )
               ) AS isAwaited
             FROM runnable_agents agent WHERE account_id IS NULL AND NOT EXISTS (
               SELECT 1 FROM runnable_agents own WHERE own.slug = agent.slug AND own.account_id = @account
             )
           )
           SELECT id, slug, isAwaited FROM found WHERE isUsed OR NOT isAwaited`,
        )
        .all({ account }),
    )
    for (const agent of ownerless) {
      try {
        if (agent.isAwaited) this.copy(agent, account)
        else this.take(agent, account)
      } catch (error) {
        log.error(`[runnable-agent] ${agent.slug} could not be given to its account:`, error)
      }
    }
  }

  private take({ id }: OwnerlessAgent, account: string): void {
    this.database.transaction(connection =>
      connection.prepare('UPDATE runnable_agents SET account_id = ? WHERE id = ?').run(account, id),
    )
  }

  /** With all its versions. A file that is lost stays out; one that can't be read for now puts the copy off. */
  private copy({ id, slug }: OwnerlessAgent, account: string): void {
    const { copyId, stored } = this.database.read(connection => ({
      copyId: agentId(connection, account, slug),
      stored: connection
        .prepare<[string], StoredFile>(
          `SELECT agent_file.relative_path AS relativePath, file_asset_id AS fileAssetId, mime_type AS mimeType
           FROM runnable_agent_files agent_file JOIN file_assets ON file_assets.id = file_asset_id WHERE agent_id = ?`,
        )
        .all(id),
    }))
    const copies = stored.flatMap(({ relativePath, fileAssetId, mimeType }) => {
      const data = this.readOrNull(fileAssetId)
      if (!data) return []
      const place = { storageArea: 'content', relativePath: `${agentFolder(copyId)}/${relativePath}` } as const
      const { id: copyAssetId } = this.files.write({ ...place, mimeType: mimeType ?? undefined, data, replace: true })
      return { relativePath, copyAssetId }
    })
    this.database.transaction(connection => {
      connection
        .prepare(
          `INSERT INTO runnable_agents (id, account_id, slug, name, version, current_version, status, manifest_json,
             created_at, updated_at)
           SELECT @copyId, @account, slug, name, version, current_version, status, manifest_json, created_at, updated_at
           FROM runnable_agents WHERE id = @id`,
        )
        .run({ copyId, account, id })
      const link = connection.prepare(
        `INSERT INTO runnable_agent_files (agent_id, relative_path, file_asset_id, file_kind, version, created_at,
           updated_at)
         SELECT @copyId, relative_path, @copyAssetId, file_kind, version, created_at, updated_at
         FROM runnable_agent_files WHERE agent_id = @id AND relative_path = @relativePath`,
      )
      for (const copy of copies) link.run({ ...copy, copyId, id })
    })
  }

  private readOrNull(fileAssetId: string): Uint8Array | null {
    try {
      return this.files.read(fileAssetId)
    } catch (error) {
      // The system's own errors, as of a locked file, may pass.
      if ((error as NodeJS.ErrnoException).code) throw error
      log.warn('[runnable-agent] a file is left out of the copy of its agent:', error)
      return null
    }
  }
}

/*
 * Keeps each agent as a database row plus two files, the manifest and the skill text, and checks
 * the whole package both on saving and on reading. The row holds its own copy of the manifest,
 * which reading uses, while the skill text comes from the files. Saving writes the files first and
 * then links them to the row in one transaction; deleting works the other way round, rows first. A
 * deleted agent keeps its row with another status, so lookups have to check the status.
 */
import { errorText } from '../../../common/error-text'
import {
  assertSlug,
  assertValid,
  isSlug,
  validateRunnableAgentPackage,
} from '../../../common/partners/agent-validation'
import type { RunnableAgent, RunnableAgentInput, RunnableAgentManifest } from '../../../common/partners/runnable-agent'
import { RunnableAgentDomainError } from '../../../common/partners/runnable-agent-error'
import { log } from '../../logging/product-log'
import type { DatabaseRuntime } from '../../store/database-runtime'
import type { FileAssetService } from '../../store/file-assets/file-asset-service'
import type { AgentAccounts } from './agent-accounts'
import { type AgentRow, agentFolder, agentId, findAgentRow, linkAgentFiles } from './agent-rows'

/** The current state of the account's agents, whichever of its partners use them. */
export class RunnableAgentStorage {
  constructor(
    private readonly database: DatabaseRuntime,
    private readonly files: FileAssetService,
    private readonly accounts: AgentAccounts,
  ) {}

  /** The one changed last comes first. */
  list(): RunnableAgent[] {
    const account = this.accounts.current()
    const rows = this.database.read(connection =>
      connection
        .prepare<[string], AgentRow>(
          "SELECT * FROM runnable_agents WHERE account_id = ? AND status = 'available' ORDER BY updated_at DESC, slug",
        )
        .all(account),
    )
    // An unreadable agent gives an empty list here, which flattening removes.
    return rows.flatMap(row => this.readOrNull(row) ?? [])
  }

  /** In the order of the slugs; one without an agent drops out. */
  listBySlugs(slugs: readonly string[]): RunnableAgent[] {
    const account = this.accounts.current()
    // All slugs are looked up within one read. A slug given twice yields its agent twice.
    const rows = this.database.read(connection => slugs.flatMap(slug => findAgentRow(connection, account, slug) ?? []))
    // The lookup by slug also finds deleted rows, so the status is checked here.
    return rows.filter(({ status }) => status === 'available').flatMap(row => this.readOrNull(row) ?? [])
  }

  /** Null also for one that is damaged beyond reading, which can be made anew. */
  get(slug: string): RunnableAgent | null {
    // A malformed slug counts as not found and doesn't reach the database.
    if (!isSlug(slug)) return null
    const account = this.accounts.current()
    const row = this.database.read(connection => findAgentRow(connection, account, slug))
    return row?.status === 'available' ? this.readOrNull(row) : null
  }

  private readOrNull(row: AgentRow): RunnableAgent | null {
    try {
      return this.read(row)
    } catch (error) {
      // One damaged agent must not cost the others.
      log.warn(`[runnable-agent] ${row.slug} is left out:`, error)
      return null
    }
  }

  private read(row: AgentRow): RunnableAgent {
    const { id, slug, current_version: currentVersion } = row
    const manifest = parseManifest(row)
    const skill = this.readSkill(row)
    // The manifest was only parsed and cast, so this check is what makes its type hold for
    // callers.
    if (!validateRunnableAgentPackage(manifest, skill).valid) {
      throw new Error(`Runnable agent package is corrupt: ${slug}`)
    }
    return {
      slug,
      manifest,
      skill,
      path: this.files.resolve('content', agentFolder(id)),
      ...(currentVersion !== null && { currentVersion }),
      createdAt: new Date(row.created_at).toISOString(),
      updatedAt: new Date(row.updated_at).toISOString(),
    }
  }

  /** The newest version has the same text, so the agent outlives the loss of one of the files. */
  private readSkill({ id, slug, current_version }: AgentRow): string {
    // Gives up to two files. 'SKILL.md' sorts before 'versions/…', so the current text is tried
    // first and the copy in the version's folder second.
    const assetIds = this.database.read(connection =>
      connection
        .prepare<[string, string], string>(
          `SELECT file_asset_id FROM runnable_agent_files WHERE agent_id = ? AND relative_path IN ('SKILL.md', ?)
           ORDER BY relative_path`,
        )
        .pluck()
        .all(id, `versions/v${current_version}/SKILL.md`),
    )
    let problem: unknown
    for (const assetId of assetIds) {
      try {
        return new TextDecoder().decode(this.files.read(assetId))
      } catch (error) {
        // Keeps the first error, the one about the preferred file, even if the second file fails
        // too.
        problem ??= error
      }
    }
    // With no linked file the loop never runs and no error was kept, so the missing asset is
    // reported instead.
    throw problem ?? new Error(`Runnable agent skill asset is missing: ${slug}`)
  }

  save(
    { manifest: given, skill }: Pick<RunnableAgentInput, 'manifest' | 'skill'>,
    { currentVersion, overwrite = false }: { currentVersion: number; overwrite?: boolean },
  ): RunnableAgent {
    assertValid(given, skill)
    const { slug } = given
    // Null for a deleted or damaged agent as well, so these can be saved over even without
    // `overwrite`.
    const previous = this.get(slug)
    if (previous && !overwrite) {
      throw new RunnableAgentDomainError('AGENT_ALREADY_EXISTS', `Runnable agent already exists: ${slug}`, { slug })
    }
    // One moment serves the manifest, the row and the file links, so their times agree.
    const now = Date.now()
    const manifest = completeManifest(given, previous, new Date(now).toISOString())
    const account = this.accounts.current()
    const id = this.database.read(connection => agentId(connection, account, slug))
    // What lies there belongs to this agent, to a deleted one or to a save that failed.
    const write = (name: string, mimeType: string, data: string) =>
      this.files.write({
        storageArea: 'content',
        relativePath: `${agentFolder(id)}/${name}`,
        mimeType,
        data,
        replace: true,
      })
    // The files are written before the transaction because the links need their ids. If the
    // transaction fails, the next save of this agent replaces them.
    const manifestFile = write('agent.manifest.json', 'application/json', JSON.stringify(manifest, null, 2))
    const skillFile = write('SKILL.md', 'text/markdown', skill)
    // On a conflict created_at is not among the updated columns, so the row keeps the time of its
    // first insert. The status is set again, which brings a deleted row back. Row and links change
    // together or not at all.
    this.database.transaction(connection => {
      connection
        .prepare(
          `INSERT INTO runnable_agents
             (id, account_id, slug, name, version, current_version, status, manifest_json, created_at, updated_at)
           VALUES (@id, @account, @slug, @name, @version, @currentVersion, 'available', @manifest, @now, @now)
           ON CONFLICT (id) DO UPDATE SET name = excluded.name, version = excluded.version, status = excluded.status,
             current_version = excluded.current_version, manifest_json = excluded.manifest_json,
             updated_at = excluded.updated_at`,
        )
        .run({
          id,
          account,
          slug,
          name: manifest.name,
          version: manifest.version,
          currentVersion,
          now,
          manifest: JSON.stringify(manifest),
        })
      const version = currentVersion
      const files = [
        { relativePath: 'agent.manifest.json', fileAssetId: manifestFile.id, kind: 'manifest', version },
        { relativePath: 'SKILL.md', fileAssetId: skillFile.id, kind: 'skill', version },
      ] as const
      linkAgentFiles(connection, id, files, now)
    })
    // Read back the way any caller would read it, so the result has passed the package check. A
    // failure here comes after the commit.
    const saved = this.get(slug)
    if (!saved) throw new Error(`Failed to save runnable agent: ${slug}`)
    return saved
  }

  /** Takes the agent and all its versions from every partner of the account. False when there was no such agent. */
  delete(slug: string): boolean {
    assertSlug(slug)
    const account = this.accounts.current()
    const assetIds = this.database.transaction(connection => {
      const row = findAgentRow(connection, account, slug)
      // Null stands for nothing deleted, so a second deletion of the same slug returns false.
      if (!row || row.status === 'deleted') return null
      connection
        .prepare("UPDATE runnable_agents SET status = 'deleted', updated_at = ? WHERE id = ?")
        .run(Date.now(), row.id)
      // A new agent of the same name is another one.
      connection
        .prepare(
          `DELETE FROM workspace_agent_bindings
           WHERE agent_slug = ? AND workspace_id IN (SELECT id FROM workspaces WHERE account_id = ?)`,
        )
        .run(slug, account)
      // The ids are collected inside the transaction and the files removed after it. If it rolls
      // back, the agent still has its files.
      return connection
        .prepare<[string], string>('SELECT file_asset_id FROM runnable_agent_files WHERE agent_id = ?')
        .pluck()
        .all(row.id)
    })
    for (const id of assetIds ?? []) this.files.delete(id)
    // An agent without linked files gives an empty list, which is not null and still counts as
    // deleted.
    return assetIds !== null
  }
}

function parseManifest({ slug, manifest_json }: AgentRow): RunnableAgentManifest {
  try {
    // The caller checks the whole package.
    return JSON.parse(manifest_json) as RunnableAgentManifest
  } catch (cause) {
    const reason = errorText(cause)
    // Names the agent and keeps the parse error as the cause; readOrNull then logs it and leaves
    // the agent out.
    throw new Error(`Corrupt runnable agent manifest ${slug}: ${reason}`, { cause })
  }
}

function completeManifest(
  manifest: RunnableAgentInput['manifest'],
  previous: RunnableAgent | null,
  now: string,
): RunnableAgentManifest {
  // An empty version counts as missing: an update without one keeps the earlier '0.2.0', and a
  // first save gets '0.1.0'. This text is separate from the numbered current version. `updatedAt`
  // comes after the spread, so a given value is overwritten.
  const completed = {
    ...manifest,
    version: manifest.version || previous?.manifest.version || '0.1.0',
    source: manifest.source ?? previous?.manifest.source ?? { type: 'local' },
    createdAt: manifest.createdAt || previous?.createdAt || now,
    updatedAt: now,
  }
  // Its rules were checked before.
  return completed as unknown as RunnableAgentManifest
}

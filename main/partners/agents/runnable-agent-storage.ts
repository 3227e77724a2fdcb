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
import { type AgentRow, agentId, findAgentRow, linkAgentFiles } from './agent-rows'

/** The current state of every agent, whichever partners use it. */
export class RunnableAgentStorage {
  constructor(
    private readonly database: DatabaseRuntime,
    private readonly files: FileAssetService,
  ) {}

  getAgentDir(slug: string): string {
    assertSlug(slug)
    return this.files.resolve('content', `agents/${slug}`)
  }

  /** The one changed last comes first. */
  list(): RunnableAgent[] {
    const rows = this.database.read(connection =>
      connection
        .prepare<[], AgentRow>(
          "SELECT * FROM runnable_agents WHERE status = 'available' ORDER BY updated_at DESC, slug",
        )
        .all(),
    )
    return this.readable(rows)
  }

  /** In the order of the slugs; one without an agent drops out. */
  listBySlugs(slugs: readonly string[]): RunnableAgent[] {
    const rows = this.database.read(connection => slugs.flatMap(slug => findAgentRow(connection, slug) ?? []))
    return this.readable(rows.filter(({ status }) => status === 'available'))
  }

  private readable(rows: readonly AgentRow[]): RunnableAgent[] {
    return rows.flatMap(row => {
      try {
        return this.read(row)
      } catch (error) {
        // One damaged agent must not hide the others.
        log.warn(`[runnable-agent] ${row.slug} is left out of the list:`, error)
        return []
      }
    })
  }

  get(slug: string): RunnableAgent | null {
    const row = isSlug(slug) ? this.database.read(connection => findAgentRow(connection, slug)) : undefined
    return row?.status === 'available' ? this.read(row) : null
  }

  private read(row: AgentRow): RunnableAgent {
    const { slug, current_version: currentVersion } = row
    const skillAssetId = this.database.read(connection =>
      connection
        .prepare<[string], string>(
          `SELECT file_asset_id FROM runnable_agent_files WHERE agent_id = ? AND relative_path = 'SKILL.md'`,
        )
        .pluck()
        .get(row.id),
    )
    if (!skillAssetId) throw new Error(`Runnable agent skill asset is missing: ${slug}`)
    const manifest = parseManifest(row)
    const skill = new TextDecoder().decode(this.files.read(skillAssetId))
    if (!validateRunnableAgentPackage(manifest, skill).valid) {
      throw new Error(`Runnable agent package is corrupt: ${slug}`)
    }
    return {
      slug,
      manifest,
      skill,
      path: this.getAgentDir(slug),
      ...(currentVersion !== null && { currentVersion }),
      createdAt: new Date(row.created_at).toISOString(),
      updatedAt: new Date(row.updated_at).toISOString(),
    }
  }

  save(
    { manifest: given, skill }: Pick<RunnableAgentInput, 'manifest' | 'skill'>,
    { currentVersion, overwrite = false }: { currentVersion: number; overwrite?: boolean },
  ): RunnableAgent {
    assertValid(given, skill)
    const { slug } = given
    const previous = this.get(slug)
    if (previous && !overwrite) {
      throw new RunnableAgentDomainError('AGENT_ALREADY_EXISTS', `Runnable agent already exists: ${slug}`, { slug })
    }
    const now = Date.now()
    const manifest = completeManifest(given, previous, new Date(now).toISOString())
    // What lies there belongs to this agent, to a deleted one or to a save that failed.
    const write = (name: string, mimeType: string, data: string) =>
      this.files.write({
        storageArea: 'content',
        relativePath: `agents/${slug}/${name}`,
        mimeType,
        data,
        replace: true,
      })
    const manifestFile = write('agent.manifest.json', 'application/json', JSON.stringify(manifest, null, 2))
    const skillFile = write('SKILL.md', 'text/markdown', skill)
    this.database.transaction(connection => {
      connection
        .prepare(
          `INSERT INTO runnable_agents
             (id, slug, name, version, current_version, status, manifest_json, created_at, updated_at)
           VALUES (@id, @slug, @name, @version, @currentVersion, 'available', @manifest, @now, @now)
           ON CONFLICT (id) DO UPDATE SET name = excluded.name, version = excluded.version, status = excluded.status,
             current_version = excluded.current_version, manifest_json = excluded.manifest_json,
             updated_at = excluded.updated_at`,
        )
        .run({
          id: agentId(slug),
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
      linkAgentFiles(connection, slug, files, now)
    })
    const saved = this.get(slug)
    if (!saved) throw new Error(`Failed to save runnable agent: ${slug}`)
    return saved
  }

  /** Takes the agent and all its versions from every partner. False when there was no such agent. */
  delete(slug: string): boolean {
    assertSlug(slug)
    const assetIds = this.database.transaction(connection => {
      const row = findAgentRow(connection, slug)
      if (!row || row.status === 'deleted') return null
      connection
        .prepare("UPDATE runnable_agents SET status = 'deleted', updated_at = ? WHERE id = ?")
        .run(Date.now(), row.id)
      return connection
        .prepare<[string], string>('SELECT file_asset_id FROM runnable_agent_files WHERE agent_id = ?')
        .pluck()
        .all(row.id)
    })
    for (const id of assetIds ?? []) this.files.delete(id)
    return assetIds !== null
  }
}

function parseManifest({ slug, manifest_json }: AgentRow): RunnableAgentManifest {
  try {
    // The caller checks the whole package.
    return JSON.parse(manifest_json) as RunnableAgentManifest
  } catch (cause) {
    const reason = errorText(cause)
    throw new Error(`Corrupt runnable agent manifest ${slug}: ${reason}`, { cause })
  }
}

function completeManifest(
  manifest: RunnableAgentInput['manifest'],
  previous: RunnableAgent | null,
  now: string,
): RunnableAgentManifest {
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

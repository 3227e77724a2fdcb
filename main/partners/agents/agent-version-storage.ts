/*
 * Saves each version of an agent as three files, a manifest, a skill and a release note, and reads
 * them back as one version. A save takes the number after the agent's `current_version`, writes
 * the files, and then records the number and the file links in one transaction. Until that commits
 * the number counts as unused, so a failed save is simply overwritten by the next. Both directions
 * first ask `AgentAccounts` whose agents are meant, since the same slug can exist once per
 * account.
 */
import { assertSlug, assertValid, validateRunnableAgentPackage } from '../../../common/partners/agent-validation'
import type { RunnableAgentInput, RunnableAgentVersion } from '../../../common/partners/runnable-agent'
import { RunnableAgentDomainError } from '../../../common/partners/runnable-agent-error'
import type { DatabaseRuntime } from '../../store/database-runtime'
import type { FileAssetService } from '../../store/file-assets/file-asset-service'
import { parseJsonRecord } from '../../store/stored-values'
import type { AgentAccounts } from './agent-accounts'
import { type AgentFile, agentFolder, agentId, findAgentRow, linkAgentFiles } from './agent-rows'

/**
 * `id` is that of the file asset, not of the agent, and `createdAt` is in milliseconds.
 */
interface VersionFileRow {
  kind: AgentFile['kind']
  id: string
  createdAt: number
}

/** Everything that the account ever saved as an agent, numbered from 1. */
export class AgentVersionStorage {
  constructor(
    private readonly database: DatabaseRuntime,
    private readonly files: FileAssetService,
    private readonly accounts: AgentAccounts,
  ) {}

  /** Null unless all files of the version are there. */
  getVersion(slug: string, version: number): RunnableAgentVersion | null {
    // The slug becomes part of ids and folder names, so it is checked before anything is built
    // from it.
    assertSlug(slug)
    const id = this.idOf(slug)
    // The kinds beginning with `version-` keep out the agent's `manifest` and `skill` files, which
    // carry a version number too.
    const rows = this.database.read(connection =>
      connection
        .prepare<[string, number], VersionFileRow>(
          `SELECT file_kind AS kind, file_assets.id, runnable_agent_files.created_at AS createdAt
           FROM runnable_agent_files JOIN file_assets ON file_assets.id = file_asset_id
           WHERE agent_id = ? AND version = ? AND file_kind LIKE 'version-%' AND status = 'available'`,
        )
        .all(id, version),
    )
    const find = (kind: AgentFile['kind']) => rows.find(row => row.kind === kind)
    const manifestFile = find('version-manifest')
    const skillFile = find('version-skill')
    const noteFile = find('version-release-note')
    if (!manifestFile || !skillFile || !noteFile) return null
    const read = ({ id }: VersionFileRow) => new TextDecoder().decode(this.files.read(id))
    const manifest = parseJsonRecord(`Runnable agent version ${slug} v${version}`, read(manifestFile))
    const skill = read(skillFile)
    // Null means that the version isn't there, while a version that is there but no longer valid
    // throws.
    if (!validateRunnableAgentPackage(manifest, skill).valid) {
      throw new Error(`Runnable agent version is corrupt: ${slug} v${version}`)
    }
    return {
      slug,
      version,
      manifest,
      skill,
      releaseNote: read(noteFile),
      createdAt: new Date(manifestFile.createdAt).toISOString(),
      path: this.files.resolve('content', versionFolder(id, version)),
    }
  }

  /** The agent itself stays as it is, and a new one can't be seen until it is saved too. */
  saveVersion({ manifest, skill, releaseNote = '' }: RunnableAgentInput): RunnableAgentVersion {
    assertValid(manifest, skill)
    const note = releaseNote.trim()
    if (!note) throw new RunnableAgentDomainError('RELEASE_NOTE_REQUIRED', 'releaseNote is required')
    const { slug } = manifest
    const account = this.accounts.current()
    const id = this.idOf(slug)
    // The row of a deleted agent is found as well: if it was deleted at version 1, the next save
    // gets 2. Without a row, or with a null number, counting starts at 1.
    const last = this.database.read(connection => findAgentRow(connection, account, slug))?.current_version ?? 0
    const version = last + 1

    const write = (name: string, kind: AgentFile['kind'], mimeType: string, data: string): AgentFile => {
      const relativePath = `${versionFolder(id, version)}/${name}`
      // Under a new number, only the files of a save that failed can lie.
      const asset = this.files.write({ storageArea: 'content', relativePath, mimeType, data, replace: true })
      // This path is relative to the agent, unlike the one in the content area:
      // `versions/v2/SKILL.md` as against `agents/report/versions/v2/SKILL.md`.
      return { relativePath: `versions/v${version}/${name}`, fileAssetId: asset.id, kind, version }
    }
    const files = [
      write('manifest.json', 'version-manifest', 'application/json', JSON.stringify(manifest, null, 2)),
      write('SKILL.md', 'version-skill', 'text/markdown', skill),
      write('releaseNote.md', 'version-release-note', 'text/markdown', note),
    ]
    // On a known id only the number and the time change; name, label, status and manifest stay. A
    // new agent starts as `disabled`.
    this.database.transaction(connection => {
      const now = Date.now()
      connection
        .prepare(
          `INSERT INTO runnable_agents
             (id, account_id, slug, name, version, current_version, status, manifest_json, created_at, updated_at)
           VALUES (@id, @account, @slug, @name, @label, @version, 'disabled', @manifest, @now, @now)
           ON CONFLICT (id) DO UPDATE SET current_version = excluded.current_version, updated_at = excluded.updated_at`,
        )
        .run({
          id,
          account,
          slug,
          name: manifest.name,
          label: manifest.version || '0.1.0',
          version,
          now,
          manifest: JSON.stringify(manifest),
        })
      // Linked in the same transaction, so a number can't come into force without its files.
      linkAgentFiles(connection, id, files, now)
    })
    // Reading the version back also proves that all three files are there and valid.
    const saved = this.getVersion(slug, version)
    if (!saved) throw new Error(`Failed to save runnable agent version: ${slug}`)
    return saved
  }

  /**
   * `current()` can itself write, when it claims agents without an account. It therefore runs
   * before the read, which then finds the claimed ones.
   */
  private idOf(slug: string): string {
    const account = this.accounts.current()
    return this.database.read(connection => agentId(connection, account, slug))
  }
}

/**
 * For `agent-report` and 2 this is `agents/report/versions/v2`.
 */
const versionFolder = (id: string, version: number): string => `${agentFolder(id)}/versions/v${version}`

/*
 * Stores the sources of a workspace as database rows, with the configuration as JSON and the guide
 * as a managed file that the row points to by id. Calls first turn the workspace locator into an
 * id, and those for a single source also normalize its slug, before the row is looked up. Deleting
 * only marks the row, and the queries for live sources pass over such rows, so saving the same
 * slug later revives it. Configurations that hold secrets are turned away before anything is
 * written.
 */
import { errorText } from '../../../common/error-text'
import { isRecord } from '../../../common/is-record'
import type { FolderSourceConfig } from '../../../common/sources/source-types'
import type { Connection, DatabaseRuntime } from '../../store/database-runtime'
import type { FileAssetService } from '../../store/file-assets/file-asset-service'
import { toJson } from '../../store/stored-values'
import { findLiveWorkspace } from '../../store/workspace-lookup'
import type { SourceApplicationPort } from './source-port'
import { holdsSecrets } from './source-secrets'

interface SourceRow {
  id: string
  slug: string
  configuration_json: string
  guide_asset_id: string | null
}

/** A source as the database knows it; without a row there is no such source, or it was deleted. */
interface SourcePlace {
  workspaceId: string
  slug: string
  row: SourceRow | undefined
}

const LIVE_SOURCES = `SELECT id, slug, configuration_json, guide_asset_id FROM workspace_sources
  WHERE workspace_id = @workspaceId AND status <> 'deleted'`

/** Keeps sources in the table `workspace_sources` and their guides as managed files. */
export class SqliteSourceStore implements SourceApplicationPort {
  constructor(
    private readonly database: DatabaseRuntime,
    private readonly files: FileAssetService,
  ) {}

  /**
   * Throws for a blank or unknown locator instead of answering null, so the other methods can rely
   * on having an id.
   */
  getWorkspaceId(workspace: string): string {
    const locator = workspace.trim()
    if (!locator) throw new Error('Workspace locator is required')
    const found = this.database.read(connection => findLiveWorkspace(connection, locator))
    if (!found) throw new Error(`Workspace not found for Source storage: ${workspace}`)
    return found.id
  }

  getSourcePath(workspace: string, slug: string): string {
    const place = this.find(workspace, slug)
    // The folder is named by the row's id. Without a live row the slug stands in, so the path
    // given for `notes` before it is first saved is not the one it has afterwards, unless its id
    // is the same text.
    return this.files.resolve('content', sourceFolder(place.workspaceId, place.row?.id ?? place.slug))
  }

  loadConfig(workspace: string, slug: string): FolderSourceConfig | null {
    const { row } = this.find(workspace, slug)
    return row ? parseConfig(row) : null
  }

  listConfigs(workspace: string): FolderSourceConfig[] {
    const workspaceId = this.getWorkspaceId(workspace)
    // The id settles the order of sources created in the same millisecond.
    const rows = this.database.read(connection =>
      connection.prepare<[object], SourceRow>(`${LIVE_SOURCES} ORDER BY created_at, id`).all({ workspaceId }),
    )
    return rows.map(parseConfig)
  }

  saveConfig(workspace: string, config: FolderSourceConfig): void {
    if (holdsSecrets(config)) {
      throw new Error('Source secrets cannot be persisted in SQLite configuration_json')
    }
    const workspaceId = this.getWorkspaceId(workspace)
    const slug = requireSlug(config.slug)
    const now = Date.now()
    this.database.transaction(connection => {
      // The id of a live row wins over the one in the configuration, so saving can't move a source
      // to another folder. The lookup shares the transaction with the write that depends on it.
      const id = findLiveRow(connection, workspaceId, slug)?.id ?? config.id
      // A deleted source comes back under its old id and date, so that its folder is found again.
      connection
        .prepare(
          `INSERT INTO workspace_sources (id, workspace_id, slug, name, source_type, enabled, status,
                                          configuration_json, created_at, updated_at)
           VALUES (@id, @workspaceId, @slug, @name, @type, @enabled, 'available', @configuration, @createdAt, @now)
           ON CONFLICT (workspace_id, slug) DO UPDATE SET name = excluded.name, source_type = excluded.source_type,
             enabled = excluded.enabled, status = excluded.status,
             configuration_json = excluded.configuration_json, updated_at = excluded.updated_at`,
        )
        .run({
          id,
          workspaceId,
          slug,
          name: config.name,
          type: config.type,
          enabled: config.enabled ? 1 : 0,
          configuration: toJson('Source configuration', { ...config, id, slug, updatedAt: now }),
          createdAt: config.createdAt ?? now,
          now,
        })
    })
  }

  /**
   * Null stands both for a source that doesn't exist and for one without a guide.
   */
  loadGuide(workspace: string, slug: string): string | null {
    const assetId = this.find(workspace, slug).row?.guide_asset_id
    return assetId ? new TextDecoder().decode(this.files.read(assetId)) : null
  }

  saveGuide(workspace: string, slug: string, text: string): void {
    const { workspaceId, row } = this.find(workspace, slug)
    if (!row) throw new Error(`Source not found: ${slug}`)
    // The file comes first because the row needs the id of the written asset. Its path is the same
    // for each save of a source, hence `replace`.
    const guide = this.files.write({
      storageArea: 'content',
      relativePath: `${sourceFolder(workspaceId, row.id)}/guide.md`,
      mimeType: 'text/markdown',
      data: text,
      replace: true,
    })
    this.database.transaction(connection =>
      connection
        .prepare('UPDATE workspace_sources SET guide_asset_id = ?, updated_at = ? WHERE id = ?')
        .run(guide.id, Date.now(), row.id),
    )
  }

  delete(workspace: string, slug: string): boolean {
    const { row } = this.find(workspace, slug)
    if (!row) return false
    // The row stays for a later revival, but loses its guide, so that a revived source starts
    // without one.
    this.database.transaction(connection =>
      connection
        .prepare(
          `UPDATE workspace_sources SET status = 'deleted', enabled = 0, guide_asset_id = NULL, updated_at = ?
           WHERE id = ?`,
        )
        .run(Date.now(), row.id),
    )
    // Runs after the row has let go of the guide: if the update throws, the file is still there
    // for the row that names it. The id comes from the row as read before the update.
    if (row.guide_asset_id) this.files.delete(row.guide_asset_id)
    return true
  }

  /**
   * False means that a valid slug has no live row; an invalid slug or an unknown workspace throws.
   */
  exists(workspace: string, slug: string): boolean {
    return this.find(workspace, slug).row !== undefined
  }

  private find(workspace: string, givenSlug: string): SourcePlace {
    const workspaceId = this.getWorkspaceId(workspace)
    const slug = requireSlug(givenSlug)
    return { workspaceId, slug, row: this.database.read(connection => findLiveRow(connection, workspaceId, slug)) }
  }
}

const findLiveRow = (connection: Connection, workspaceId: string, slug: string): SourceRow | undefined =>
  connection.prepare<[object], SourceRow>(`${LIVE_SOURCES} AND slug = @slug`).get({ workspaceId, slug })

const sourceFolder = (workspaceId: string, name: string): string => `workspaces/${workspaceId}/sources/${name}`

const slugOf = (value: string): string => value.trim().toLowerCase()

/**
 * Judges the trimmed, lowercased value: " A " passes as "a". A slug has 1 to 64 characters, the
 * first a letter or digit, so "..", "my src" and anything with a slash fail.
 */
export const isSourceSlug = (value: string): boolean => /^[a-z0-9][a-z0-9._-]{0,63}$/.test(slugOf(value))

function requireSlug(value: string): string {
  if (!isSourceSlug(value)) throw new Error(`Invalid Source slug: ${value}`)
  return slugOf(value)
}

function parseConfig({ slug, configuration_json }: SourceRow): FolderSourceConfig {
  try {
    const config: unknown = JSON.parse(configuration_json)
    // Valid JSON may still be `null`, a number or a list, which would otherwise be spread into a
    // configuration without its fields.
    if (!isRecord(config)) throw new Error('not an object')
    // Only configurations that passed the rules of sources are ever written.
    return { ...(config as unknown as FolderSourceConfig), slug }
  } catch (cause) {
    // Both faults above end here, so the message names the source concerned and `cause` keeps the
    // first error.
    const reason = errorText(cause)
    throw new Error(`Corrupt Source configuration for ${slug}: ${reason}`, { cause })
  }
}

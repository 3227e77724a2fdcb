/*
 * Stores the application's configuration in SQLite, partly as JSON values under fixed keys and
 * partly as workspace rows. Saving the global configuration takes the workspaces out, writes the
 * rest as one JSON value and the workspaces as rows, all in one transaction; loading joins the two
 * again. A workspace's own configuration is divided likewise between its row and its settings, so
 * both views share the name and slug. Connections are borrowed from the database runtime for the
 * length of one call.
 */
import { z } from 'zod'
import type { StoredConfig } from '../../common/config/stored-config'
import type { Connection, DatabaseRuntime } from './database-runtime'
import { installOnce } from './install-once'
import { keepWhatFits } from './keep-what-fits'
import { parseJson, requireRecord, requireText, textOrNull, toJson } from './stored-values'
import { findLiveWorkspace } from './workspace-lookup'
import { listWorkspaces, removeOtherLocalWorkspaces, upsertWorkspace } from './workspace-rows'
import { loadWorkspaceSettings, saveWorkspaceSettings, type WorkspaceSettings } from './workspace-settings-rows'

interface WorkspaceIdentity {
  id: string
  name: string
  slug: string
  createdAt: number
}

/** A workspace's own configuration as stored: its modes and levels are texts that nobody has checked yet. */
export type WorkspaceConfigRecord = WorkspaceIdentity & WorkspaceSettings & { updatedAt: number }

/**
 * A table name can't be bound as a parameter, so the helpers below put it into the SQL text. This
 * closed union keeps that text to two fixed names.
 */
type KeyValueTable = 'app_settings' | 'user_preferences'

/**
 * Each key names the one row its value lives in. With a changed key, loading would no longer find
 * what was saved before.
 */
const GLOBAL_CONFIG_KEY = 'global_config'
const PREFERENCES_KEY = 'profile'

/** Keeps the global configuration, the workspaces' configurations and the user's preferences. It caches nothing. */
export class SqliteAppStateStore {
  constructor(private readonly database: DatabaseRuntime) {}

  loadConfig(): StoredConfig | undefined {
    return this.database.read(connection => {
      const stored = loadJsonValue(connection, 'app_settings', GLOBAL_CONFIG_KEY)
      const workspaces = listWorkspaces(connection)
      // Workspace rows without stored settings still make a configuration; only when both are
      // missing is there nothing to load.
      if (!stored && workspaces.length === 0) return undefined
      // The stored value is spread first, so that the rows and the two checked ids win over
      // anything of the same name in the JSON.
      return {
        ...stored,
        workspaces,
        activeWorkspaceId: textOrNull(stored?.activeWorkspaceId),
        activeSessionId: textOrNull(stored?.activeSessionId),
      }
    })
  }

  /** Local workspaces that the configuration no longer lists are deleted; business workspaces stay. */
  saveConfig(config: StoredConfig): void {
    // The list is split off so that the JSON holds no second copy that could disagree with the
    // rows.
    const { workspaces, ...settings } = requireRecord('StoredConfig', config) as StoredConfig
    if (!Array.isArray(workspaces)) throw new Error('StoredConfig.workspaces must be an array')
    this.database.transaction(connection => {
      upsertJsonValue(connection, 'app_settings', GLOBAL_CONFIG_KEY, settings)
      for (const workspace of workspaces) upsertWorkspace(connection, workspace)
      // The removal follows the upserts, so a folder becomes free only for the next save: a new
      // workspace can't take it from one that this same call deletes.
      removeOtherLocalWorkspaces(
        connection,
        workspaces.map(workspace => workspace.id.trim()),
      )
    })
  }

  hasWorkspace(rootPath: string): boolean {
    const path = requireText('workspace rootPath', rootPath)
    return this.database.read(connection => findLiveWorkspace(connection, path, ['rootPath']) !== undefined)
  }

  loadWorkspaceConfig(rootPath: string): WorkspaceConfigRecord | undefined {
    const path = requireText('workspace rootPath', rootPath)
    return this.database.read(connection => {
      const workspace = connection
        .prepare<[string], WorkspaceIdentity & { updatedAt: number }>(
          `SELECT id, name, slug, created_at AS createdAt, updated_at AS updatedAt
           FROM workspaces WHERE root_path = ? AND status <> 'deleted'`,
        )
        .get(path)
      // Without a live workspace at this folder the row is undefined and is passed on as such,
      // before any settings are read.
      return workspace && { ...workspace, ...loadWorkspaceSettings(connection, workspace.id) }
    })
  }

  saveWorkspaceConfig(
    rootPath: string,
    config: WorkspaceIdentity & Partial<WorkspaceSettings> & { updatedAt?: number },
  ): void {
    requireRecord('WorkspaceConfig', config)
    const workspace = {
      id: requireText('WorkspaceConfig.id', config.id),
      name: requireText('WorkspaceConfig.name', config.name),
      slug: requireText('WorkspaceConfig.slug', config.slug),
      rootPath: requireText('workspace rootPath', rootPath),
      createdAt: config.createdAt,
    }
    this.database.transaction(connection => {
      // This configuration doesn't carry list fields such as lastAccessedAt, so the stored ones
      // are kept. A refused workspace throws here, before its settings are touched.
      upsertWorkspace(connection, workspace, {
        label: 'WorkspaceConfig',
        updatedAt: config.updatedAt,
        keepsEntryFields: true,
      })
      saveWorkspaceSettings(connection, workspace.id, config)
    })
  }

  loadPreferences(): Record<string, unknown> | undefined {
    return this.database.read(connection => loadJsonValue(connection, 'user_preferences', PREFERENCES_KEY))
  }

  savePreferences(preferences: object): void {
    // The record replaces the stored one whole; keys that the new object lacks are gone.
    const record = requireRecord('UserPreferences', preferences)
    this.database.transaction(connection => upsertJsonValue(connection, 'user_preferences', PREFERENCES_KEY, record))
  }
}

/**
 * A missing row gives undefined before any parsing. The schema asks only for an object and leaves
 * its values unknown, so callers check the fields they use, as loadConfig does with the ids.
 */
function loadJsonValue(connection: Connection, table: KeyValueTable, key: string): Record<string, unknown> | undefined {
  const text = connection.prepare<[string], string>(`SELECT value_json FROM ${table} WHERE key = ?`).pluck().get(key)
  const label = `${table}.${key}`
  return text === undefined ? undefined : keepWhatFits(z.record(z.string(), z.unknown()), parseJson(label, text), label)
}

function upsertJsonValue(connection: Connection, table: KeyValueTable, key: string, value: unknown): void {
  connection
    .prepare(
      `INSERT INTO ${table} (key, value_json, updated_at) VALUES (?, ?, ?)
       ON CONFLICT (key) DO UPDATE SET value_json = excluded.value_json, updated_at = excluded.updated_at`,
    )
    .run(key, toJson(`${table}.${key}`, value), Date.now())
}

const appStateStore = installOnce<SqliteAppStateStore>('The app state store is not installed.')

/**
 * Both functions are handed out detached from their holder, so they can't rely on `this`.
 */
export const configureAppStateStore = appStateStore.install
export const getAppStateStore = appStateStore.reach

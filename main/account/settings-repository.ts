/*
 * Keeps the application's settings as rows of `app_settings`, one JSON value under each prefixed
 * key. Construction fills in the rows that are missing, reading lays the stored values over the
 * defaults, and changes go through the same insert with another conflict clause. The defaults also
 * serve as the list of known names: a name outside them is neither read nor written.
 */
import { join } from 'node:path'
import { type ApplicationSettings, SETTING_DEFAULTS } from '../../common/apps/account'
import type { DatabaseRuntime } from '../store/database-runtime'
import type { AppStorageLayout } from '../store/storage-layout'
import { parseJson, toJson } from '../store/stored-values'

const KEY_PREFIX = 'application.'

/** The application's settings. Their defaults are stored at the first start, with that machine's folders. */
export class SettingsRepository {
  private readonly defaults: ApplicationSettings

  constructor(
    private readonly database: DatabaseRuntime,
    layout: Pick<AppStorageLayout, 'workspacesDir' | 'runtimeDir'>,
  ) {
    this.defaults = {
      ...SETTING_DEFAULTS,
      workspace_root_path: layout.workspacesDir,
      data_dir: join(layout.runtimeDir, 'app-data'),
    }
    // Needs `defaults` to be assigned already, because `write` looks names up there. DO NOTHING
    // keeps a value the user has changed.
    this.write(this.defaults, 'DO NOTHING')
  }

  getSetting(): ApplicationSettings {
    const names = Object.keys(this.defaults)
    const rows = this.database.read(connection =>
      connection
        .prepare<string[], { key: string; value_json: string }>(
          `SELECT key, value_json FROM app_settings WHERE key IN (${names.map(() => '?').join(', ')})`,
        )
        .all(...names.map(name => KEY_PREFIX + name)),
    )
    // A copy, since the loop assigns into it and `defaults` must stay as built.
    const settings = { ...this.defaults }
    for (const row of rows) {
      // For example, `application.data_dir` becomes `data_dir`.
      const name = row.key.slice(KEY_PREFIX.length)
      const value = parseJson(`app_settings.${row.key}`, row.value_json)
      // Instead of an odd value the default counts.
      if (typeof value === typeof Reflect.get(settings, name)) Object.assign(settings, { [name]: value })
    }
    return settings
  }

  /** Writes the given settings that exist and have a value. */
  setSetting(settings: Partial<ApplicationSettings>): ApplicationSettings {
    this.write(settings, 'DO UPDATE SET value_json = excluded.value_json, updated_at = excluded.updated_at')
    return this.getSetting()
  }

  private write(settings: Partial<ApplicationSettings>, whenStored: string): void {
    this.database.transaction(connection => {
      // The conflict clause becomes part of the SQL text, so callers pass fixed strings only.
      const insert = connection.prepare(
        `INSERT INTO app_settings (key, value_json, updated_at) VALUES (?, ?, ?) ON CONFLICT (key) ${whenStored}`,
      )
      for (const [name, value] of Object.entries(settings)) {
        if (value === undefined || value === null || !Object.hasOwn(this.defaults, name)) continue
        insert.run(KEY_PREFIX + name, toJson(KEY_PREFIX + name, value), Date.now())
      }
    })
  }
}

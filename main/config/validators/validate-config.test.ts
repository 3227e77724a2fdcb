/*
 * Runs the validators against SQLite-backed stores that are built anew for each test. The
 * validators find their data through globally configured stores, so the setup has to come before
 * any call that loads or saves. The tests then write data through the normal save functions, or
 * directly by SQL where a damaged record is needed, and compare the issues that come back.
 */
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import type { LlmConnection } from '../../../common/config/llm-connection'
import { configureAppStateStore, SqliteAppStateStore } from '../../store/app-state-store'
import { createFileAssetFixture } from '../../store/file-assets/testing'
import { savePreferences } from '../preferences'
import type { ValidationResult } from '../schemas/validation-result'
import { configureSourceApplicationPort } from '../sources/source-port'
import { SqliteSourceStore } from '../sources/source-store'
import { createSource } from '../sources/sources'
import { loadOrCreateStoredConfig, saveConfig } from '../stored-config'
import { SqliteStructuredStateStore } from '../structured-state/sqlite-structured-state-store'
import { configureStructuredStateStore } from '../structured-state/structured-state-store'
import { createWorkspaceAtPath } from '../workspace-config'
import { validateAll, validateConfig, validatePreferences } from './validate-config'
import { validateSourcePermissions } from './validate-permissions'
import { validateAllSources, validateSource } from './validate-sources'

let fixture: ReturnType<typeof createFileAssetFixture>
// The three stores share one database. That is why the raw SQL in the last test changes what the
// source functions load.
beforeEach(() => {
  fixture = createFileAssetFixture()
  configureAppStateStore(new SqliteAppStateStore(fixture.database))
  configureSourceApplicationPort(new SqliteSourceStore(fixture.database, fixture.files))
  configureStructuredStateStore(new SqliteStructuredStateStore(fixture.database))
})
afterEach(() => fixture.remove())

/**
 * Flattens a result to its texts, errors first. Comparing the whole list also proves that no other
 * issue was reported.
 */
const messages = ({ errors, warnings }: ValidationResult) => [...errors, ...warnings].map(issue => issue.message)

const connection: LlmConnection = {
  slug: 'main',
  name: 'Main',
  providerType: 'anthropic',
  authType: 'api_key',
  createdAt: 1,
}

it('says what is wrong with the stored connections', () => {
  // Nothing has been saved yet, so the check stops at the missing configuration and reports it
  // with an empty path.
  expect(validateConfig().errors).toMatchObject([
    { file: 'database:app_settings/global_config', path: '', message: 'Application configuration is not initialized' },
  ])

  // One list triggers three rules: index 1 repeats the slug `main`, index 2 pairs `anthropic` with
  // `iam_credentials`, and the default `gone` is neither `main` nor `odd`. Only the repeated slug
  // is an error.
  const llmConnections = [connection, connection, { ...connection, slug: 'odd', authType: 'iam_credentials' as const }]
  saveConfig({ ...loadOrCreateStoredConfig(), llmConnections, defaultLlmConnection: 'gone' })
  const { errors, warnings } = validateConfig()
  expect(errors.map(issue => issue.path)).toEqual(['llmConnections[1].slug'])
  expect(warnings.map(issue => issue.path)).toEqual(['llmConnections[2]', 'defaultLlmConnection'])
})

it('asks for a name and a time zone but does not insist', () => {
  // `toMatchObject` also compares array lengths, so there must be exactly these two warnings, in
  // this order.
  expect(validatePreferences()).toMatchObject({ valid: true, warnings: [{ path: 'name' }, { path: 'timezone' }] })
  savePreferences({ name: 'Ann', timezone: 'Europe/Berlin' })
  expect(validatePreferences()).toEqual({ valid: true, errors: [], warnings: [] })
})

it("checks a workspace's sources together with the rest", async () => {
  const root = join(fixture.folder, 'notes')
  createWorkspaceAtPath(root, 'Notes')
  // With the preferences filled in, their two warnings drop out and only the one about sources is
  // left to expect.
  savePreferences({ name: 'Ann', timezone: 'Europe/Berlin' })
  expect(messages(validateAll(root))).toEqual(['No sources configured'])

  const api = { baseUrl: 'https://example.org', authType: 'none' } as const
  const { slug } = await createSource(root, { name: 'Weather', provider: 'example', type: 'api', api })
  expect(validateAll(root)).toEqual({ valid: true, errors: [], warnings: [] })

  // Removes the `api` part directly in the stored JSON. The source still exists under its slug,
  // but its configuration no longer satisfies the validator.
  fixture.database.transaction(database =>
    database
      .prepare("UPDATE workspace_sources SET configuration_json = json_remove(configuration_json, '$.api')")
      .run(),
  )
  expect(validateAllSources(root).errors).toMatchObject([{ file: 'config.json' }])
  expect(validateSource(root, slug).valid).toBe(false)
  // Both functions take a root and a slug and word the missing source alike, so one loop covers
  // them.
  for (const validate of [validateSource, validateSourcePermissions]) {
    expect(messages(validate(root, 'gone'))).toEqual(["Source 'gone' does not exist"])
  }
  // The damaged configuration doesn't matter here: the source has no rules of its own and can
  // still be found, which is enough for its permissions to be valid.
  expect(validateSourcePermissions(root, slug).valid).toBe(true)
})

/*
 * Tests the schema service and the run parameters on a database in memory and a temporary folder,
 * both new for each test. The cloud is replaced by a map, so a flow that the editor saves can be
 * downloaded again and passes through both enciphering and deciphering. The first test is one long
 * story in which each step builds on the files and records of those before.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { DatabaseRuntime } from '../../store/database-runtime'
import { WorkspaceCacheRepository } from '../workspaces/workspace-cache-repository'
import { AppRunParamsRepository, AppRunParamsService } from './app-run-params'
import { AppSchemaRepository } from './app-schema-repository'
import { openPasswordValues } from './password-values'
import { SchemaService } from './schema-service'

let folder: string
let database: DatabaseRuntime
let schemas: SchemaService
beforeEach(() => {
  vi.stubEnv('KORVANE_ACCOUNT_KEY', 'k'.repeat(32))
  vi.stubEnv('KORVANE_ACCOUNT_IV', 'i'.repeat(16))
  folder = mkdtempSync(join(tmpdir(), 'korvane-schemas-'))
  database = DatabaseRuntime.open(':memory:')
  const files = new Map<string, string>()
  const transfer = {
    // The name of an upload serves as its address. An address nobody uploaded to is rejected, as a
    // missing file would be.
    downloadSchema: async (url: string) => Buffer.from(files.get(url) ?? (await Promise.reject(new Error('HTTP 404')))),
    uploadSchema: async (name: string, text: string) => {
      files.set(name, text)
      return { downloadUrl: name }
    },
  }
  schemas = new SchemaService(new AppSchemaRepository(database), transfer, join(folder, 'apps'))
})
afterEach(() => {
  database.close()
  rmSync(folder, { recursive: true })
})

const APP = { appCode: 'A1', version: '1', schemaUrl: '采集.t' }

it('fetches what the editor has saved, and keeps it when a later download fails', async () => {
  expect(JSON.parse(await schemas.saveEditorSchema('{"name":"采集"}'))).toEqual({
    success: true,
    downloadUrl: '采集.t',
  })
  // One good app is followed by three that fail in different ways: a failed download for the same
  // app, a code that is a path, and a manifest that is no JSON.
  const apps = [
    APP,
    { ...APP, version: '2', schemaUrl: 'gone' },
    { ...APP, appCode: '../A2' },
    { appCode: 'A3', version: '1', manifest: '{' },
  ]
  expect(await schemas.batchDownloadSchemas({ apps })).toMatchObject({
    results: [
      { success: true },
      { error: 'HTTP 404' },
      { error: '缺少必要参数' },
      { error: '缺少 schemaUrl 或 manifest' },
    ],
  })
  // A save with only a manifest must leave the path alone. The content is still that of the first
  // download, so the failed version 2 has not touched it either.
  await schemas.downloadSchema({ appCode: 'A1', version: '1', manifest: '{}' })
  expect(await schemas.getSchemaContent('A1')).toEqual({ success: true, content: '{"name":"采集"}' })

  // One differs in its version, the other only in its address.
  const changed = [
    { ...APP, version: '2' },
    { ...APP, schemaUrl: 'edited.t' },
  ]
  const same = [APP, { ...APP, schemaUrl: '采集.t?signature=2' }]
  expect(schemas.checkUpdates({ apps: [...same, ...changed] })).toEqual({ success: true, data: changed })
  // Version and address still match, so only the lost file can make both entries out of date.
  rmSync(join(folder, 'apps/A1.t'))
  expect(schemas.checkUpdates({ apps: same })).toEqual({ success: true, data: same })
  await schemas.deleteSchema('A1')
  expect(schemas.getSchemaInfo('A1')).toEqual({ success: false, error: '未找到该应用' })
})

it('keeps the last inputs of an app, and its passwords only sealed', async () => {
  // Parameters are refused for an unknown app or workspace, so both have to be stored first.
  const cache = new WorkspaceCacheRepository(database, folder)
  await cache.syncWorkspaces([{ wkpCode: 'W1', wkpName: 'One', ownerDir: 'one' }])
  await cache.syncAppInstances([{ appCode: 'A1', wkpCode: 'W1', appName: 'Shop', source: 0 }])
  const service = new AppRunParamsService(new AppRunParamsRepository(database))
  const app = { appCode: 'A1', wkpCode: 'W1' }
  // The secret stands in two places, and both must be sealed. The other variable has no control
  // type and stays readable.
  const password = { value: 'my secret', defaultValue: 'my secret', inputConfig: { controlType: 'password' } }
  const paramsJson = JSON.stringify({ globalParams: [{ value: 'Ann' }, password] })
  // An object is accepted in place of text, and the next call replaces it.
  service.setParams({ ...app, paramsJson: {} })
  service.setParams({ ...app, paramsJson })
  expect(service.getParams(app)).toEqual({ success: true, paramsJson })
  // The table is read directly, because the service would open the passwords again.
  const stored = String(
    database.read(connection => connection.prepare('SELECT params_json FROM app_run_params').pluck().get()),
  )
  expect(stored).not.toContain('my secret')
  // The extra letters spoil the sealed text, so opening it fails. The password then reads as
  // empty, and the value beside it survives.
  expect(JSON.parse(openPasswordValues(stored.replaceAll('sealed:1:', 'sealed:1:AAAA'))).globalParams).toMatchObject([
    { value: 'Ann' },
    { value: '' },
  ])

  expect(() => service.setParams({ ...app, paramsJson: '[]' })).toThrow('paramsJson must contain a JSON object')
  expect(() => service.setParams({ ...app, wkpCode: 'W9', paramsJson })).toThrow('Workspace not found: W9')
})

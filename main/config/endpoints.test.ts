import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { pageSettings } from './endpoints'

let folder: string
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'korvane-cloud-'))
  vi.stubEnv('KORVANE_CLOUD_DATA', folder)
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await rm(folder, { recursive: true, force: true })
})

it("takes the account key from the local cloud's settings, which an own key overrides", async () => {
  expect(pageSettings()).toMatchObject({ accountKey: '', accountIv: '' })
  const made = { accountKey: 'k'.repeat(32), accountIv: 'i'.repeat(16) }
  await writeFile(join(folder, 'settings.json'), JSON.stringify({ ...made, gateway: 'other settings' }))
  expect(pageSettings()).toMatchObject(made)
  expect(pageSettings()).not.toHaveProperty('gateway')
  vi.stubEnv('KORVANE_ACCOUNT_KEY', 'own key')
  vi.stubEnv('KORVANE_ACCOUNT_IV', 'own iv')
  expect(pageSettings()).toMatchObject({ accountKey: 'own key', accountIv: 'own iv' })
})

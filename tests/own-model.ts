import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Machine } from './program'

/** Starts the cloud again with the endpoint at this address behind it, as "own-model" with the key "own-key". */
export async function connectOwnModel(machine: Machine, url: string): Promise<void> {
  const file = join(machine.folder, 'cloud/settings.json')
  const settings = JSON.parse(await readFile(file, 'utf8'))
  const provider = { url, key: 'own-key', models: ['own-model'] }
  await machine.restartCloud(() => writeFile(file, JSON.stringify({ ...settings, provider })))
}

import { mkdir, readFile, rename, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'

/** Chrome's offer to translate would cover what the user points at, and no switch keeps it away. */
export async function declineTranslation(profile: string): Promise<void> {
  const file = join(profile, 'Default', 'Preferences')
  const preferences = JSON.parse(await readFile(file, 'utf8').catch(() => '{}'))
  if (preferences.translate?.enabled === false) return
  preferences.translate = { ...preferences.translate, enabled: false }
  await mkdir(dirname(file), { recursive: true, mode: 0o700 })
  await writeFile(`${file}.new`, JSON.stringify(preferences), { mode: 0o600 })
  await rename(`${file}.new`, file)
}

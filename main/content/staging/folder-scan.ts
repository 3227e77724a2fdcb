import { readdir } from 'node:fs/promises'
import { join } from 'node:path'

/** How a refusal begins; the entry's path follows. */
export interface ScanRefusals {
  link: string
  special: string
}

/** The files below a folder, sorted, with "/" between names. Anything but files and folders is refused. */
export async function scanRegularFiles(root: string, refusals: ScanRefusals): Promise<string[]> {
  const paths: string[] = []
  async function walk(prefix: string): Promise<void> {
    for (const entry of await readdir(join(root, prefix), { withFileTypes: true })) {
      const path = prefix + entry.name
      if (entry.isDirectory()) await walk(`${path}/`)
      else if (entry.isFile()) paths.push(path)
      else throw new Error(`${entry.isSymbolicLink() ? refusals.link : refusals.special}: ${path}`)
    }
  }
  await walk('')
  return paths.sort()
}

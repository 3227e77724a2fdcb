/*
 * Lists the files and links below a folder, with a hash for each file and the target for each
 * link, and reads such a list back from JSON. Building and parsing share one comparison of paths,
 * so a list that was built and serialized has the order that parsing demands.
 */
import { readdir, readFile, readlink, realpath } from 'node:fs/promises'
import { dirname, isAbsolute, join, resolve } from 'node:path'
import { isRecord } from '../../../common/is-record'
import { sha256 } from '../../../platform/sha256'
import { hasOnly, isNonBlank, isSha256 } from '../commands/field-rules'
import { assertRelativeResourcePath, assertWithin } from './runtime-paths'

type InventoryEntry = { path: string; type: 'file'; sha256: string } | { path: string; type: 'symlink'; target: string }

/** Everything in a target's folder, but for folders and the inventory itself. */
export interface ManagedGitRuntimeInventory {
  schemaVersion: 1
  files: InventoryEntry[]
}

/** Not the order of bytes: "a.txt" comes before "B.txt". */
const comparePaths = new Intl.Collator('en').compare

/**
 * An array as the second argument picks the members at every depth and sets their order, so equal
 * inventories give equal text however their objects were made. A new member of an entry must be
 * named here, or it silently drops out of the JSON.
 */
export const serializeManagedGitRuntimeInventory = (inventory: ManagedGitRuntimeInventory): string =>
  `${JSON.stringify(inventory, ['schemaVersion', 'files', 'path', 'type', 'sha256', 'target'], 2)}\n`

export async function buildManagedGitRuntimeInventory(
  targetRoot: string,
  inventoryPath = '.runtime-files.json',
): Promise<ManagedGitRuntimeInventory> {
  if (!isAbsolute(targetRoot)) throw new Error('targetRoot must be absolute')
  assertRelativeResourcePath(inventoryPath)
  // Links are compared with this root after realpath. If the root itself were reached through a
  // link, even links that stay inside would seem to leave it.
  const root = await realpath(targetRoot)
  const files: InventoryEntry[] = []

  // No link is walked through, so only a link can lead outside.
  async function walk(folder: string): Promise<void> {
    const entries = await readdir(join(root, folder), { withFileTypes: true })
    for (const entry of entries.sort((a, b) => comparePaths(a.name, b.name))) {
      const path = folder + entry.name
      assertRelativeResourcePath(path)
      // The inventory can't hold its own hash, so it is passed over.
      if (path === inventoryPath) continue
      if (entry.isSymbolicLink()) files.push({ path, type: 'symlink', target: await readSafeSymlink(root, path) })
      else if (entry.isDirectory()) await walk(`${path}/`)
      else if (entry.isFile()) files.push({ path, type: 'file', sha256: sha256(await readFile(join(root, path))) })
      else throw new Error(`Managed Git runtime contains a special file: ${path}`)
    }
  }

  await walk('')
  // The walk sorts names within a folder, which isn't the order of whole paths. It compares "core"
  // with "core.txt", while parsing compares "core/git" with "core.txt".
  return { schemaVersion: 1, files: files.sort((a, b) => comparePaths(a.path, b.path)) }
}

async function readSafeSymlink(root: string, path: string): Promise<string> {
  const link = join(root, path)
  const target = await readlink(link)
  if (!isNonBlank(target) || isAbsolute(target) || /[\\\0]/.test(target)) {
    throw new Error(`Managed Git runtime symlink target is invalid: ${path}`)
  }
  // The first check takes the target as written, the second follows all further links on the disk.
  // realpath also throws if the link leads nowhere.
  assertWithin(root, resolve(dirname(link), target))
  assertWithin(root, await realpath(link))
  return target
}

export function parseInventory(json: string): ManagedGitRuntimeInventory {
  const value: unknown = JSON.parse(json)
  const entries =
    isRecord(value) && hasOnly(value, ['schemaVersion', 'files']) && value.schemaVersion === 1 && value.files
  if (!Array.isArray(entries) || entries.length === 0) throw new Error('Managed Git runtime inventory is invalid')
  const files: InventoryEntry[] = []
  // Comparing each entry with the one before is enough to prove the whole list sorted. The first
  // has none before it.
  for (const entry of entries) files.push(parseEntry(entry, files.at(-1)))
  return { schemaVersion: 1, files }
}

function parseEntry(entry: unknown, previous: InventoryEntry | undefined): InventoryEntry {
  if (!isRecord(entry) || !isNonBlank(entry.path)) throw new Error('Managed Git runtime inventory entry is invalid')
  const { path, type, sha256, target } = entry
  assertRelativeResourcePath(path)
  // A result of 0 means the same path twice, so duplicates are refused along with a wrong order.
  if (previous && comparePaths(previous.path, path) >= 0) {
    throw new Error('Managed Git runtime inventory paths must be unique and sorted')
  }
  // Ties each type to its own member: a file that also names a target is refused, as is a link
  // with a hash.
  const holds = (member: string) => hasOnly(entry, ['path', 'type', member])
  if (type === 'file' && holds('sha256') && isSha256(sha256)) return { path, type, sha256 }
  if (type === 'symlink' && holds('target') && isNonBlank(target)) return { path, type, target }
  throw new Error(`Managed Git runtime inventory entry is invalid: ${path}`)
}

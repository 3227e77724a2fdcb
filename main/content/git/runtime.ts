/*
 * Finds the bundled git for one platform and architecture and hands it out only when its folder
 * agrees with a chain of hashes. The manifest names the hash of the inventory, the inventory has
 * to describe the folder as it is on disk now, and the manifest's own managed files are then
 * compared with the hashes found there. The self-test takes the resolved runtime and starts its
 * executable once to compare the version it reports.
 */
import { lstat, readFile, realpath } from 'node:fs/promises'
import { isAbsolute, join } from 'node:path'
import { sha256 } from '../../../platform/sha256'
import { bareEnvironment, runProcess } from './run-git'
import {
  buildManagedGitRuntimeInventory,
  parseInventory,
  serializeManagedGitRuntimeInventory,
} from './runtime-inventory'
import { type ManagedGitTarget, parseManifest, toTarget } from './runtime-manifest'
import { assertWithin, resolveInside } from './runtime-paths'

const PROBE_TIMEOUT_MS = 10_000

/** The git that the program brings along. No other one is ever looked for. */
export interface ManagedGitRuntime {
  target: ManagedGitTarget
  version: string
  executablePath: string
  execPath: string
  licensePaths: string[]
}

/** Proves that the git in the resources is, byte for byte, what the build put there. */
export async function resolveManagedGitRuntime(place: {
  resourcesRoot: string
  platform?: string
  arch?: string
}): Promise<ManagedGitRuntime> {
  const { resourcesRoot, platform = process.platform, arch = process.arch } = place
  if (!isAbsolute(resourcesRoot)) throw new Error('resourcesRoot must be absolute')
  const target = toTarget(platform, arch)
  const manifest = parseManifest(await readFile(join(resourcesRoot, 'git/runtime-manifest.json'), 'utf8'), target)
  // Resolved to its real path because the real paths found later are held against it; a link above
  // this folder would otherwise make them differ.
  const root = await realpath(join(resourcesRoot, 'git', target))

  const hashes = await verifyInventory(root, target, manifest)
  // A path that is not in the map yields undefined, which differs from the manifest's hash, so
  // missing and changed files fail in the same test.
  for (const { path, sha256 } of manifest.managedFiles) {
    if (hashes.get(path) !== sha256)
      throw new Error(`Managed Git managed file is missing or changed: ${target}/${path}`)
  }
  if (!hashes.has(manifest.executablePath))
    throw new Error(`Managed Git executable is absent from inventory: ${target}`)
  const executablePath = resolveInside(root, manifest.executablePath)
  // Any one of the three execute bits is enough: 0o755 & 0o111 is 0o111 and passes, 0o644 & 0o111
  // is 0 and is refused. Windows is left out because it has no such bits.
  if (platform !== 'win32' && ((await lstat(executablePath)).mode & 0o111) === 0) {
    throw new Error(`Managed Git runtime file is not executable: ${manifest.executablePath}`)
  }
  const execPath = resolveInside(root, manifest.execPath)
  // A missing path becomes undefined and fails below like a file would. lstat does not follow
  // links, so a link to a folder is refused as well.
  const execFolder = await lstat(execPath).catch(() => undefined)
  if (!execFolder?.isDirectory()) throw new Error(`Managed Git exec path is not a directory: ${target}`)
  assertWithin(root, await realpath(execPath))

  const licensePaths = manifest.licenseFiles.map(path => resolveInside(root, path))
  return { target, version: manifest.version, executablePath, execPath, licensePaths }
}

/** Answers with the hashes of the regular files, by path. */
async function verifyInventory(
  root: string,
  target: ManagedGitTarget,
  { inventoryPath, inventorySha256 }: { inventoryPath: string; inventorySha256: string },
): Promise<Map<string, string>> {
  const fault = (what: string) => new Error(`Managed Git runtime ${what}: ${target}`)
  const file = resolveInside(root, inventoryPath)
  if (!(await lstat(file)).isFile()) throw fault('inventory is not a regular file')
  assertWithin(root, await realpath(file))
  const bytes = await readFile(file)
  // The raw bytes are hashed before anything is parsed, so only the inventory that the manifest
  // names reaches the parser.
  if (sha256(bytes) !== inventorySha256) throw fault('inventory checksum mismatch')
  const text = bytes.toString()
  // The folder is compared with the inventory as text further down, which works only if equal
  // contents have one spelling.
  if (serializeManagedGitRuntimeInventory(parseInventory(text)) !== text) throw fault('inventory is not canonical')
  const onDisk = await buildManagedGitRuntimeInventory(root, inventoryPath)
  if (serializeManagedGitRuntimeInventory(onDisk) !== text) throw fault('payload does not match its inventory')
  // Entries of other types are left out, so a manifest path that names one finds no hash and fails
  // in the caller.
  return new Map(onDisk.files.flatMap(entry => (entry.type === 'file' ? [[entry.path, entry.sha256]] : [])))
}

export async function selfTestManagedGitRuntime({ executablePath, execPath, version }: ManagedGitRuntime) {
  const env = bareEnvironment(execPath)
  const { status, output, errors } = await runProcess(executablePath, ['--version'], { env, timeout: PROBE_TIMEOUT_MS })
  if (status !== 0) throw new Error(`Managed Git startup probe failed: ${errors}`)
  const expected = `git version ${version}`
  const received = output.toString().trim()
  // The dot on both sides ends the version at a whole number. For 2.45.1, "2.45.1" and
  // "2.45.1.windows.1" are accepted, while "2.45.10" is not.
  if (!`${received}.`.startsWith(`${expected}.`)) {
    throw new Error(
      `Managed Git startup probe returned an unexpected identity: expected ${expected}, received ${received}`,
    )
  }
}

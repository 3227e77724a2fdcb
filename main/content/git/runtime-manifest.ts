/*
 * Reads the manifest of the packaged git runtimes and returns the managed files together with the
 * entry of one target. The schema checks the outer shape, then the managed files are checked one
 * by one, and their license paths become the measure for the license list of each target. Any
 * fault throws, so a caller gets a complete entry or none.
 */
import { z } from 'zod'
import { isRecord } from '../../../common/is-record'
import { hasOnly, isNonBlank, isSha256 } from '../commands/field-rules'
import { assertRelativeResourcePath } from './runtime-paths'

export const MANAGED_GIT_TARGETS = ['win32-x64', 'darwin-x64', 'darwin-arm64', 'linux-x64'] as const
export type ManagedGitTarget = (typeof MANAGED_GIT_TARGETS)[number]

const isHttpsUrl = (value: unknown): boolean =>
  typeof value === 'string' && URL.canParse(value) && new URL(value).protocol === 'https:'

const text = z.string().refine(isNonBlank)

/**
 * A strict object refuses unknown members. The managed files and targets stay unknown here,
 * because the functions below check them and name the entry at fault.
 */
const manifestSchema = z.strictObject({
  schemaVersion: z.literal(1),
  distributionCommit: z.string().regex(/^[0-9a-f]{40}$/),
  managedFiles: z.array(z.unknown()),
  targets: z.record(z.string(), z.unknown()),
})

const managedFileSchema = z.strictObject({
  component: text,
  version: text,
  path: text,
  source: z.string().refine(isHttpsUrl),
  sha256: z.string().refine(isSha256),
  purpose: z.enum(['license', 'provenance']),
})

type ManagedFile = z.infer<typeof managedFileSchema>

/**
 * The only members an entry may have. The two about the distribution are checked for their form
 * but not returned.
 */
const TARGET_MEMBERS = [
  'version',
  'distributionSource',
  'distributionSha256',
  'executablePath',
  'execPath',
  'inventoryPath',
  'inventorySha256',
  'licenseFiles',
]

/**
 * Both parts must fit together: linux and arm64 each occur in the list, yet "linux-arm64" is
 * refused.
 */
export function toTarget(platform: string, arch: string): ManagedGitTarget {
  const target = MANAGED_GIT_TARGETS.find(name => name === `${platform}-${arch}`)
  if (!target) throw new Error(`Managed Git does not support package target: ${platform}-${arch}`)
  return target
}

/** What the manifest says about one target. It has to be sound for all of them. */
export function parseManifest(json: string, target: ManagedGitTarget) {
  const { data } = manifestSchema.safeParse(JSON.parse(json))
  if (!data) throw new Error('Managed Git runtime manifest is invalid')
  if (!haveSameMembers(Object.keys(data.targets), MANAGED_GIT_TARGETS)) {
    throw new Error('Managed Git runtime manifest must declare exactly all V1 package targets')
  }
  const managedFiles = validateManagedFiles(data.managedFiles)
  const licenses = managedFiles.filter(({ purpose }) => purpose === 'license').map(({ path }) => path)
  if (licenses.length === 0) throw new Error('Managed Git license list is empty')
  const entryOf = (name: ManagedGitTarget) => validateTargetManifest(name, data.targets[name], licenses)
  // Checks every target, not just the one asked for, so a fault in the entry for win32-x64 also
  // stops a start on Linux. The order of the list decides which fault is reported first.
  MANAGED_GIT_TARGETS.forEach(entryOf)
  return { managedFiles, ...entryOf(target) }
}

/**
 * Order doesn't matter. With the lengths equal and each expected member found, nothing extra or
 * doubled can hide, provided that expected has no duplicates itself: found "a", "a" against "a",
 * "b" fails because "b" is missing.
 */
const haveSameMembers = (found: unknown[], expected: readonly string[]): boolean =>
  found.length === expected.length && expected.every(member => found.includes(member))

function validateManagedFiles(entries: unknown[]): ManagedFile[] {
  if (entries.length === 0) throw new Error('Managed Git managed file list is empty')
  const files = new Map<string, ManagedFile>()
  for (const entry of entries) {
    const { data: file } = managedFileSchema.safeParse(entry)
    if (!file) throw new Error('Managed Git managed file entry is invalid')
    assertRelativeResourcePath(file.path)
    // The first entry for a path doesn't win over a second one. Both together make the manifest
    // invalid, since their hashes could differ.
    if (files.has(file.path)) throw new Error(`Managed Git managed file is duplicated: ${file.path}`)
    files.set(file.path, file)
  }
  return [...files.values()]
}

function validateTargetManifest(target: ManagedGitTarget, entry: unknown, licenses: string[]) {
  const fault = (what: string) => new Error(`Managed Git ${what}: ${target}`)
  if (!isRecord(entry)) throw fault('target manifest is invalid')
  if (!hasOnly(entry, TARGET_MEMBERS)) throw fault('target manifest contains unknown fields')
  const { version, executablePath, execPath, inventoryPath, inventorySha256, licenseFiles } = entry
  if (!isNonBlank(version) || !isHttpsUrl(entry.distributionSource)) throw fault('distribution identity is incomplete')
  if (!isSha256(entry.distributionSha256) || !isSha256(inventorySha256)) throw fault('distribution checksum is invalid')
  if (!isNonBlank(executablePath) || !isNonBlank(execPath) || !isNonBlank(inventoryPath)) {
    throw fault('executable layout is incomplete')
  }
  for (const path of [executablePath, execPath, inventoryPath]) assertRelativeResourcePath(path)
  if (!Array.isArray(licenseFiles) || licenseFiles.length === 0) throw fault('license list is empty')
  for (const path of licenseFiles) assertRelativeResourcePath(path)
  // Each target must list exactly the managed files whose purpose is "license". Naming one with
  // the purpose "provenance" is refused as well.
  if (!haveSameMembers(licenseFiles, licenses)) throw fault('license list is incomplete')
  // Every path has already been proved a string above, so String changes no value and only gives
  // the array its type.
  return { version, executablePath, execPath, inventoryPath, inventorySha256, licenseFiles: licenseFiles.map(String) }
}

/*
 * Compares two commits of a repository, either as plain counts of changed files or as a bounded
 * diff with hunks. Both first settle which pair to compare and return an empty result when there
 * is none. The diff lists the changed files, counts their lines in a second git call and then
 * fetches one patch for each text file until a limit on files, lines or bytes is reached. Its
 * totals are summed before those limits apply, so they include files whose content is left out.
 */
import type {
  BinaryChange,
  RevisionDiff,
  RevisionDiffFile,
  RevisionDiffLimits,
} from '../../../common/content/revision-diff'
import type { ChangeSummary } from '../../../common/content/views'
import { typeAmong } from '../../../common/file-kinds'
import { EMPTY_CHANGES } from '../worksets/records'
import { type ChangedEntry, parseHunks, parseNameStatus, parseNumstat } from './diff-output'
import { assertManagedPath } from './managed-names'
import type { Repository } from './repository'

/** Every git knows it without having it stored. */
const EMPTY_TREE = '4b825dc642cb6eb9a060e54bf8d69288fbee4904'
const MAX_HASHED_BYTES = 1024 * 1024

const mediaTypeForPath = typeAmong('png jpg jpeg webp gif pdf docx pptx xlsx')

interface Commits {
  fromGitOid: string | null
  toGitOid: string | null
}

type Comparison = [older: string, newer: string]
type Differences = Omit<RevisionDiff, 'worksetId' | 'fromRevisionId' | 'toRevisionId'>

/** Nothing when there is nothing to compare. Without an older commit, all files are new. */
async function comparisonOf(repository: Repository, commits: Commits): Promise<Comparison | undefined> {
  const { fromGitOid, toGitOid } = commits
  if (toGitOid === null || toGitOid === fromGitOid) return undefined
  await repository.verifyCommit(toGitOid)
  if (fromGitOid !== null) await repository.verifyCommit(fromGitOid)
  // The empty tree is put in after the checks because it is a tree, not a commit, and verifyCommit
  // would refuse it.
  return [fromGitOid ?? EMPTY_TREE, toGitOid]
}

export async function summarizeChanges(repository: Repository, commits: Commits): Promise<ChangeSummary> {
  const comparison = await comparisonOf(repository, commits)
  if (!comparison) return EMPTY_CHANGES
  // Unlike the diff below, diff-tree looks for no renames unless asked, so a moved file counts as
  // one created and one deleted.
  const entries = parseNameStatus(await repository.run(['diff-tree', '--name-status', '-r', '-z', ...comparison]))
  const count = (status: ChangedEntry['status']) => entries.filter(entry => entry.status === status).length
  const counts = { created: count('added'), replaced: count('modified'), deleted: count('deleted') }
  return { ...EMPTY_CHANGES, filesChanged: entries.length, ...counts }
}

function normalizeDiffLimits(limits: RevisionDiffLimits) {
  // With 64 as usual and 128 as most, 500 becomes 128, 0 becomes 1, and 2.5 or an absent value
  // becomes 64.
  const bounded = (value: number | undefined, usual: number, most: number) =>
    value !== undefined && Number.isSafeInteger(value) ? Math.min(Math.max(value, 1), most) : usual
  if (limits.path) assertManagedPath(limits.path)
  return {
    maxFiles: bounded(limits.maxFiles, 64, 128),
    maxHunksPerFile: bounded(limits.maxHunksPerFile, 16, 32),
    maxReturnedLines: bounded(limits.maxReturnedLines, 800, 2000),
    maxEncodedBytes: bounded(limits.maxEncodedBytes, 192 * 1024, 512 * 1024),
    paths: limits.path ? [limits.path] : [],
  }
}

export async function diffCommits(
  repository: Repository,
  commits: Commits,
  wanted: RevisionDiffLimits = {},
): Promise<Differences> {
  const limits = normalizeDiffLimits(wanted)
  const result: Differences = { filesChanged: 0, additions: 0, deletions: 0, truncated: false, files: [] }
  const comparison = await comparisonOf(repository, commits)
  if (!comparison) return result
  // The "--" keeps a path from being read as an option or a revision. An empty list of paths means
  // all files.
  const diff = (options: string[], paths: string[]) =>
    repository.run(['diff', ...options, ...comparison, '--', ...paths])

  const entries = parseNameStatus(await diff(['--name-status', '-z', '-M'], limits.paths))
  // Without renames each record has a single path, the form that parseNumstat reads, and a moved
  // file is found under its new path.
  const lineCounts = parseNumstat(await diff(['--numstat', '-z', '--no-renames'], limits.paths))
  result.filesChanged = entries.length
  for (const { path } of entries) {
    result.additions += lineCounts.get(path)?.additions ?? 0
    result.deletions += lineCounts.get(path)?.deletions ?? 0
  }

  // Both budgets run across files: if the first file keeps 700 of 800 lines, the second may keep
  // 100.
  let linesLeft = limits.maxReturnedLines
  let bytesLeft = limits.maxEncodedBytes
  for (const entry of entries.slice(0, limits.maxFiles)) {
    const counts = lineCounts.get(entry.path)
    let file: RevisionDiffFile
    if (counts) {
      // Asks for no renames either, so that the hunks agree with the line counts.
      const patch = await diff(['--no-color', '--no-ext-diff', '--no-renames', '--unified=3'], [entry.path])
      const { hunks, keptLines, truncated } = parseHunks(patch, limits.maxHunksPerFile, linesLeft)
      linesLeft -= keptLines
      result.truncated ||= truncated
      file = { ...entry, kind: 'text', ...counts, hunks }
    } else file = { ...entry, kind: 'binary', binaryChange: await binaryChange(repository, comparison, entry) }
    // Measured before the file is added, so one that would exceed the budget is left out whole.
    // The loop then ends, even if a later file were small enough.
    bytesLeft -= Buffer.byteLength(JSON.stringify(file))
    if (bytesLeft < 0) break
    result.files.push(file)
    // With no lines left the loop stops, which leaves out the binary files that follow too.
    if (linesLeft === 0) break
  }
  // Covers the file limit and both early exits: of 70 entries under a limit of 64 at most 64 are
  // listed, and the result is marked as truncated.
  result.truncated ||= result.files.length < entries.length
  return result
}

async function binaryChange(
  repository: Repository,
  [older, newer]: Comparison,
  { path, previousPath = path }: ChangedEntry,
): Promise<BinaryChange> {
  // A renamed file is looked up under its old name in the older commit. An added file has no blob
  // there, so its size and hash before stay undefined, as do those after for a deleted one.
  const before = await blobMetadata(repository, older, previousPath)
  const after = await blobMetadata(repository, newer, path)
  return {
    mediaType: mediaTypeForPath(path),
    beforeBytes: before.size,
    beforeHash: before.sha256,
    afterBytes: after.size,
    afterHash: after.sha256,
  }
}

/** As far as it can be known: a diff is worth having without it. */
async function blobMetadata(
  repository: Repository,
  oid: string,
  path: string,
): Promise<{ size?: number; sha256?: string }> {
  try {
    const size = await repository.fileSize(oid, path)
    // Above 1 MiB only the size is reported, because hashing would read the whole blob into
    // memory. A file of exactly 1,048,576 bytes is still hashed.
    if (size === undefined || size > MAX_HASHED_BYTES) return { size }
    return { size, sha256: (await repository.readBlob(oid, path, size)).sha256 }
  } catch {
    return {}
  }
}

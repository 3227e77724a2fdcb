/*
 * Applies single file operations inside a disposable folder and checks such a folder for entries
 * that must not be in it. An operation first has its path resolved and the folders on the way
 * looked at, then the state of its target compared with what it expects; only then is something
 * written, removed or handed to git. The tree check is not part of that path, so a caller has to
 * ask for it.
 */
import type { Stats } from 'node:fs'
import { lstat, mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { dirname, join, resolve, sep } from 'node:path'
import { sha256 } from '../../../platform/sha256'
import type { ChangeSetOperation } from '../commands/apply-command'
import { splitAtNul } from './diff-output'
import { assertManagedPath, foldCase } from './managed-names'

/** The throw-away folder in which a change is made, and git at work in it. */
export interface WorkTree {
  root: string
  git(args: string[], input?: string): Promise<string>
}

/** Follows no link. Nothing when nothing is there. */
export const lookAt = (path: string): Promise<Stats | undefined> =>
  lstat(path).catch(error => {
    // Only absence counts as nothing; other errors, such as a denied permission, still reach the
    // caller.
    if (error.code !== 'ENOENT') throw error
    return undefined
  })

export async function applyOperation(tree: WorkTree, operation: ChangeSetOperation): Promise<void> {
  const { path } = operation
  const file = await placeOf(tree.root, path)
  // A link or folder at this path counts as no file. Changing operations refuse it below, and for
  // a create the exclusive write flag fails on it.
  const exists = (await lookAt(file))?.isFile()
  if (operation.kind === 'create') {
    if (exists) throw new Error(`create target already exists: ${path}`)
  } else {
    if (!exists) throw new Error(`target is not an existing regular file: ${path}`)
    // Hashes the file as it stands now, so an operation made against other contents is refused
    // before it changes anything.
    const isExpected = sha256(await readFile(file)) === operation.expectedBlobSha256
    if (!isExpected) throw new Error(`expected blob hash mismatch: ${path}`)
  }

  if (operation.kind === 'delete') return rm(file)
  if (operation.kind === 'patch') return applyPatch(tree, path, operation.unifiedDiff)
  if (sha256(operation.content) !== operation.contentSha256) throw new Error(`content hash mismatch: ${path}`)
  await mkdir(dirname(file), { recursive: true })
  await writeFile(file, operation.content, { flag: exists ? 'w' : 'wx' })
}

async function placeOf(root: string, path: string): Promise<string> {
  assertManagedPath(path)
  const file = resolve(root, path)
  // The separator keeps out siblings that share a prefix: with root /tmp/a, the path /tmp/ab/x
  // does not pass. The root must be absolute and carry no separator at its end, or nothing would
  // match.
  if (!file.startsWith(root + sep)) throw new Error('operation path escapes the disposable worktree')
  let folder = root
  // Looks at each parent folder but not the last name. Missing folders are accepted, since a
  // create makes them later.
  for (const name of path.split('/').slice(0, -1)) {
    folder = join(folder, name)
    const found = await lookAt(folder)
    if (found && !found.isDirectory()) throw new Error('operation path crosses a non-directory or symbolic link')
  }
  return file
}

async function applyPatch({ git }: WorkTree, path: string, patch: string): Promise<void> {
  // With --numstat git only reports what the patch touches and changes no file, so the path is
  // checked before the patch is applied.
  const touched = splitAtNul(await git(['apply', '--numstat', '-z'], patch))
  if (touched.length !== 1 || touched[0]?.split('\t').slice(2).join('\t') !== path) {
    throw new Error('unified diff must modify exactly the declared path')
  }
  if (/^(rename|copy) (from|to) /m.test(patch)) throw new Error('rename and copy patches are not supported')
  await git(['apply', '--whitespace=nowarn', '--recount'], patch)
}

/** Only folders and regular files, under names that stay apart on every file system. */
export async function assertSafeTree(root: string, folder = ''): Promise<void> {
  // One set for each folder, because equal names in different folders do not collide.
  const names = new Set<string>()
  for (const entry of await readdir(join(root, folder), { withFileTypes: true })) {
    const path = folder + entry.name
    const name = foldCase(entry.name)
    if (names.has(name)) throw new Error(`case or Unicode path collision: ${path}`)
    names.add(name)
    if (entry.isSymbolicLink()) throw new Error(`symbolic links are not allowed: ${path}`)
    if (entry.isDirectory()) await assertSafeTree(root, `${path}/`)
    else if (!entry.isFile()) throw new Error(`special files are not allowed: ${path}`)
  }
}

/*
 * Builds a commit from an optional parent and a list of operations, in a work tree and index of
 * its own. The parent's files are checked out, the operations are applied in their given order,
 * and the result is staged and written as a tree and then as a commit. The git calls made through
 * the tree share its root and index file, so each step relies on the one before.
 */
import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { sha256 } from '../../../platform/sha256'
import type { ChangeSetOperation } from '../commands/apply-command'
import type { PreparedCommit } from '../worksets/records'
import { isOid } from './managed-names'
import type { Repository } from './repository'
import { applyOperation, assertSafeTree, type WorkTree } from './work-tree'

const EMPTY_INPUT_MANIFEST_SHA256 = sha256('[]')

export interface CommitRequest {
  applyId: string
  parentGitOid: string | null
  operations: ChangeSetOperation[]
}

/** Makes the change in `applyFolder`, which stays for the caller to remove, and commits it without moving a ref. */
export async function prepareCommit(
  repository: Repository,
  applyFolder: string,
  { applyId, parentGitOid, operations }: CommitRequest,
): Promise<PreparedCommit> {
  const root = join(applyFolder, 'worktree')
  const indexFile = join(applyFolder, 'index')
  const tree: WorkTree = { root, git: (args, input) => repository.run(args, { workTree: root, indexFile, input }) }
  // Files left by an earlier attempt in this folder would otherwise be staged and committed below.
  await rm(applyFolder, { recursive: true, force: true })
  await mkdir(root, { recursive: true })
  await repository.ensure()

  if (parentGitOid) {
    await repository.verifyCommit(parentGitOid)
    // Fills the private index, from which checkout-index then writes the files. Without a parent,
    // both start empty.
    await tree.git(['read-tree', parentGitOid])
    await tree.git(['checkout-index', '--all', '--force'])
    await assertSafeTree(root)
  }
  for (const operation of operations) await applyOperation(tree, operation)
  // The tree is checked again because the operations have changed it, and before anything is
  // staged.
  await assertSafeTree(root)

  // Without --force, a .gitignore among the content would keep files out of the commit.
  await tree.git(['add', '--all', '--force', '--', '.'])
  // The tree id depends on the files alone, so equal content gives an equal contentFingerprint
  // whatever the parent or applyId.
  const treeOid = await writeObject(tree, ['write-tree'])
  const parent = parentGitOid ? ['-p', parentGitOid] : []
  const gitOid = await writeObject(tree, ['commit-tree', treeOid, ...parent], `Workspace Content apply ${applyId}\n`)
  await repository.verifyCommit(gitOid)

  // Counts operations, not differing files: one that leaves a file's bytes as they were still
  // counts.
  const count = (kind: ChangeSetOperation['kind']) => operations.filter(operation => operation.kind === kind).length
  return {
    kind: 'editable',
    gitOid,
    contentFingerprint: treeOid,
    inputManifestFingerprint: EMPTY_INPUT_MANIFEST_SHA256,
    changes: {
      filesChanged: operations.length,
      created: count('create'),
      replaced: count('replace'),
      patched: count('patch'),
      deleted: count('delete'),
    },
    declaredOutputs: [],
    touchedPaths: operations.map(({ path }) => path),
  }
}

async function writeObject({ git }: WorkTree, args: string[], input?: string): Promise<string> {
  const oid = (await git(args, input)).trim()
  if (!isOid(oid)) throw new Error(`Git ${args[0]} returned an invalid object ID`)
  return oid
}

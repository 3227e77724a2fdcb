/*
 * Finds the repository of a workset from its two ids and hands the work on commits, diffs and
 * reads to the functions and the Repository beside it. What it adds itself is the checking of
 * names and paths before they reach the disk, the order of writers, and the limit on reads.
 * Changes are staged in a folder for each applyId, which discard removes.
 */
import { rm } from 'node:fs/promises'
import { isAbsolute, join } from 'node:path'
import { KeyedQueue } from '../keyed-queue'
import type { OfWorkset, RevisionStore } from '../ports'
import type { RunningWork } from '../running-work'
import { assertManagedPath, safeIdentity } from './managed-names'
import { prepareCommit } from './prepare-commit'
import { Repository } from './repository'
import { diffCommits, summarizeChanges } from './revision-diff'
import { createGit, ensurePrivateEnvironment, type Git, type GitInstallation } from './run-git'

export interface ManagedGitRevisionStoreOptions extends GitInstallation {
  repositoriesRoot: string
  stagingRoot: string
}

type Input<Operation extends keyof RevisionStore> = Parameters<RevisionStore[Operation]>[0]

/** Keeps editable revisions as commits, in one private repository for each workset. */
export class ManagedGitRevisionStore implements RevisionStore {
  private readonly git: Git
  /** By repository. Only writers wait for each other, since a commit never changes. */
  private readonly writers = new KeyedQueue()

  constructor(
    private readonly options: ManagedGitRevisionStoreOptions,
    work: RunningWork,
  ) {
    // Every option is taken for a path here, so one that isn't a path can't join these options
    // without a change to this loop.
    for (const [name, path] of Object.entries(options)) {
      if (!isAbsolute(path)) throw new Error(`${name} must be an absolute path`)
    }
    this.git = createGit(options, work)
  }

  async prepare(input: Input<'prepare'>) {
    const repository = this.repositoryOf(input)
    // The queue goes by the path, since each call makes a new Repository object. The private home
    // is set up inside the queue, before prepareCommit can run git.
    return this.writers.run(repository.path, async () => {
      await ensurePrivateEnvironment(this.options.privateHomeRoot)
      return prepareCommit(repository, this.applyFolder(input.applyId), input)
    })
  }

  async discard(applyId: string) {
    // With force, a folder that doesn't exist is no error, so discarding twice does no harm.
    await rm(this.applyFolder(applyId), { recursive: true, force: true })
  }

  async verifyCommit(workspaceId: string, worksetId: string, gitOid: string) {
    await this.repositoryOf({ workspaceId, worksetId }).verifyCommit(gitOid)
  }

  async summarizeChanges(input: Input<'summarizeChanges'>) {
    return summarizeChanges(this.repositoryOf(input), input)
  }

  async diff(input: Input<'diff'>) {
    const { worksetId, fromRevisionId, toRevisionId, limits } = input
    return { worksetId, fromRevisionId, toRevisionId, ...(await diffCommits(this.repositoryOf(input), input, limits)) }
  }

  async readFile(input: Input<'readFile'>) {
    const { gitOid, path, maxBytes } = input
    assertManagedPath(path)
    const repository = this.repositoryOf(input)
    await repository.verifyCommit(gitOid)
    // The size is asked first, so a file over the limit is refused before its content is read. A
    // file of exactly maxBytes passes, and an empty one has size 0, not undefined.
    const size = await repository.fileSize(gitOid, path)
    if (size === undefined) return undefined
    if (size > maxBytes) throw new Error(`Workspace content read exceeds ${maxBytes} bytes`)
    return repository.readBlob(gitOid, path, size)
  }

  private repositoryOf({ workspaceId, worksetId }: OfWorkset): Repository {
    const names = [safeIdentity('workspaceId', workspaceId), `${safeIdentity('worksetId', worksetId)}.git`]
    return new Repository(join(this.options.repositoriesRoot, ...names), this.git)
  }

  private applyFolder(applyId: string): string {
    return join(this.options.stagingRoot, safeIdentity('applyId', applyId))
  }
}

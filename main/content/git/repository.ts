import { randomUUID } from 'node:crypto'
import { mkdir, rename, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { sha256 } from '../../../platform/sha256'
import { assertManagedPath, isOid } from './managed-names'
import { type Git, type GitCommand, MAX_GIT_OUTPUT_BYTES } from './run-git'
import { lookAt } from './work-tree'

/** Outranks any ".gitattributes" among the files, by which git would change line ends or encodings on the way. */
const KEEP_BYTES = '* -text -ident -filter -working-tree-encoding\n'

/** The bare repository of one workset. No ref names its commits, so `gc` or `prune` would destroy them all. */
export class Repository {
  constructor(
    readonly path: string,
    private readonly git: Git,
  ) {}

  async run(args: string[], command?: GitCommand): Promise<string> {
    return (await this.git(args, { ...command, repository: this.path })).toString()
  }

  /** It is made beside its place, so that a crash never leaves half of one there. */
  async ensure(): Promise<void> {
    const found = await lookAt(this.path)
    if (found && !found.isDirectory()) throw new Error('Managed Git repository path is not a directory')
    if (!found) {
      const candidate = `${this.path}.init-${randomUUID()}`
      try {
        await mkdir(dirname(candidate), { recursive: true })
        await this.git(['init', '--bare', '--initial-branch=main', candidate])
        await mkdir(join(candidate, 'info'), { recursive: true })
        await writeFile(join(candidate, 'info/attributes'), KEEP_BYTES)
        return await rename(candidate, this.path)
      } catch (error) {
        await rm(candidate, { recursive: true, force: true })
        const somebodyWasFaster = await lookAt(this.path)
        if (!somebodyWasFaster) throw error
      }
    }
    await this.run(['rev-parse', '--is-bare-repository'])
  }

  async verifyCommit(oid: string): Promise<void> {
    if (!isOid(oid)) throw new Error('Invalid Git object ID')
    const type = await this.run(['cat-file', '-t', oid])
    if (type.trim() !== 'commit') throw new Error('Managed Git object is not a commit')
  }

  /** Nothing when the commit has no file there. */
  async fileSize(oid: string, path: string): Promise<number | undefined> {
    assertManagedPath(path)
    const answer = await this.run(['cat-file', '--batch-check=%(objecttype) %(objectsize)'], {
      input: `${oid}:${path}\n`,
    })
    if (!answer.startsWith('blob ')) return undefined
    const size = Number(answer.slice('blob '.length))
    if (!Number.isSafeInteger(size) || size < 0) throw new Error('Managed Git blob returned an invalid size')
    return size
  }

  async readBlob(oid: string, path: string, size: number): Promise<{ bytes: Buffer; sha256: string }> {
    const maxBytes = Math.max(MAX_GIT_OUTPUT_BYTES, size)
    const bytes = await this.git(['cat-file', 'blob', `${oid}:${path}`], { repository: this.path, maxBytes })
    if (bytes.length !== size) throw new Error('Managed Git blob size changed while reading')
    return { bytes, sha256: sha256(bytes) }
  }
}

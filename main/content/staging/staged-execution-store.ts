/*
 * Gives a run a private folder, checks what it left there and turns that into asset changes for a
 * revision. The order is `create`, `seal`, `resolve` and at the end `discard`, linked by an entry
 * in `handles`. Sealing adds the managed copies to the entry, and resolving hands those out after
 * comparing the folder with them once more. A handle counts only together with the workspace and
 * run it was created for.
 */
import { mkdir, rm } from 'node:fs/promises'
import { dirname, isAbsolute, join } from 'node:path'
import { typeAmong } from '../../../common/file-kinds'
import { streamDigestOfFile } from '../../store/file-assets/durable-files'
import type { FileAssetService } from '../../store/file-assets/file-asset-service'
import type { StagedExecutionResolution, StagedHandle, StagingPort } from '../ports'
import { severalAtOnce } from '../several-at-once'
import type { AssetChange, RevisionAssetRef } from '../worksets/records'
import { type StagedOutputDeclaration, type StagedWrite, validateDeclarations, validateIdentity } from './declarations'
import { scanRegularFiles } from './folder-scan'

/** Where sealed files lie in the storage area "content". */
export const SEALED_COPIES_FOLDER = 'workspace-content/executions'

const SCAN_REFUSALS = {
  link: 'staged output cannot be a symbolic link',
  special: 'staged output cannot be a special file',
}

const stagedMediaType = typeAmong('xlsx xls docx pdf png jpg jpeg json md txt')

/**
 * `sealed` is absent until every file has been copied, and `resolve` takes its absence as "not
 * ready".
 */
interface Staged extends StagedHandle {
  outputsPath: string
  declarations: StagedOutputDeclaration[]
  /** The managed copies, by output path. */
  sealed?: Map<string, RevisionAssetRef>
}

/** The private folders in which runs leave files for a revision. Handles are known to this process only. */
export class FileSystemStagedExecutionStore implements StagingPort {
  private readonly handles = new Map<string, Staged>()

  constructor(
    private readonly stagingRoot: string,
    private readonly files: Pick<FileAssetService, 'importFileAsync'>,
  ) {
    // A relative root would depend on the process's working directory.
    if (!isAbsolute(stagingRoot)) throw new Error('stagingRoot must be absolute')
  }

  /** Gives the folder into which exactly the declared files have to be written. */
  async create(input: StagedHandle & { declarations: StagedOutputDeclaration[] }): Promise<{ outputsPath: string }> {
    const { workspaceId, executionRunId, handle, declarations } = input
    // The ids and the handle become path segments below, so all checks come before a folder is
    // made.
    validateIdentity('workspaceId', workspaceId)
    validateIdentity('executionRunId', executionRunId)
    validateDeclarations(declarations)
    validateIdentity('handle', handle)
    // The map is keyed by the handle alone, so the same handle under another run collides too.
    if (this.handles.has(handle)) throw new Error('staged execution handle collision')
    const outputsPath = join(this.stagingRoot, workspaceId, executionRunId, handle, 'outputs')
    await mkdir(outputsPath, { recursive: true })
    // The clone keeps later changes by the caller away from the declarations just checked.
    // Registering after `mkdir` means that a failed `mkdir` leaves no handle behind.
    this.handles.set(handle, { ...structuredClone(input), outputsPath })
    return { outputsPath }
  }

  /** Makes a managed copy of each file. */
  async seal(input: StagedHandle): Promise<void> {
    const staged = this.find(input)
    if (!staged) throw new Error('staged execution handle does not belong to this execution')
    // Checked before the first import, so a wrong set of files leads to no managed copies.
    if (!(await holdsDeclaredFiles(staged))) throw new Error('staged execution produced missing or undeclared outputs')
    const { workspaceId, executionRunId, handle, outputsPath } = staged
    const sealed = new Map<string, RevisionAssetRef>()
    await severalAtOnce(writesOf(staged), async ({ outputPath, targetPath, logicalOutput }) => {
      // A declared media type wins over the one derived from the output path.
      const mediaType = logicalOutput?.mediaType ?? stagedMediaType(outputPath)
      const { id, sha256, size } = await this.files.importFileAsync({
        storageArea: 'content',
        relativePath: [SEALED_COPIES_FOLDER, workspaceId, executionRunId, handle, outputPath].join('/'),
        sourcePath: join(outputsPath, outputPath),
        mimeType: mediaType,
      })
      sealed.set(outputPath, { fileAssetId: id, sha256, size, mediaType, logicalPath: targetPath })
    })
    // Set only when all imports are through. If one fails in a first `seal`, `resolve` still gives
    // undefined and no partial set is handed out.
    staged.sealed = sealed
  }

  async resolve(input: StagedHandle): Promise<StagedExecutionResolution | undefined> {
    const staged = this.find(input)
    // An unknown handle, another run's handle and an unsealed one all give undefined; only files
    // changed since sealing throw.
    if (!staged?.sealed) return undefined
    if (!(await holdsDeclaredFiles(staged))) throw new Error('sealed staged outputs changed after validation')
    // The check above compares paths alone, so an edit inside a file shows only in its hash.
    await severalAtOnce(writesOf(staged), async ({ outputPath }) => {
      const { sha256 } = await streamDigestOfFile(join(staged.outputsPath, outputPath))
      if (staged.sealed?.get(outputPath)?.sha256 !== sha256) {
        throw new Error('sealed staged output hash changed after validation')
      }
    })
    // Follows the order of the declarations, although the copies may have finished in any order.
    const assetChanges = staged.declarations.map(declaration => asAssetChange(declaration, staged.sealed))
    // A write without a logical output adds nothing to this list.
    const declaredOutputs = writesOf(staged).flatMap(({ logicalOutput }) => logicalOutput ?? [])
    return { executionRunId: staged.executionRunId, assetChanges, declaredOutputs }
  }

  /** The managed copies stay. */
  async discard(input: StagedHandle): Promise<void> {
    // A second discard finds no handle and does nothing, while a handle that belongs to another
    // run throws below.
    if (!this.handles.has(input.handle)) return
    const staged = this.find(input)
    if (!staged) throw new Error('cannot discard another execution staging handle')
    // Removed first, so the handle is out of use even if deleting the folder fails.
    this.handles.delete(input.handle)
    // `dirname` steps up from "outputs" to the handle's folder; the run's folder above it stays.
    await rm(dirname(staged.outputsPath), { recursive: true, force: true })
  }

  private find({ workspaceId, executionRunId, handle }: StagedHandle): Staged | undefined {
    const staged = this.handles.get(handle)
    return staged?.workspaceId === workspaceId && staged.executionRunId === executionRunId ? staged : undefined
  }
}

function asAssetChange(declaration: StagedOutputDeclaration, sealed?: Map<string, RevisionAssetRef>): AssetChange {
  const { targetPath, expectedBlobSha256: expectedContentSha256 } = declaration
  if (declaration.kind === 'delete') return { kind: 'delete', targetPath, expectedContentSha256 }
  const { kind, outputPath, logicalOutput } = declaration
  const asset = sealed?.get(outputPath)
  if (!asset) throw new Error('sealed staged output asset is missing')
  const write = { targetPath, asset, logicalOutput }
  // A creation has no earlier content to compare with, so only replacements and deletions carry
  // the expected hash.
  return kind === 'create' ? { kind, ...write } : { kind, ...write, expectedContentSha256 }
}

const writesOf = ({ declarations }: Staged): StagedWrite[] =>
  declarations.filter(declaration => declaration.kind !== 'delete')

/**
 * Scanned paths are distinct, so an equal count plus membership proves that both sets are the
 * same. With 3 declared, an extra log file makes 4 and gives false. A list of deletions alone
 * needs a folder without files. A link makes the scan throw instead.
 */
async function holdsDeclaredFiles(staged: Staged): Promise<boolean> {
  const declared = new Set(writesOf(staged).map(({ outputPath }) => outputPath))
  const found = await scanRegularFiles(staged.outputsPath, SCAN_REFUSALS)
  return found.length === declared.size && found.every(path => declared.has(path))
}

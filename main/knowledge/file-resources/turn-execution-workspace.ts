import { randomUUID } from 'node:crypto'
import { chmod, mkdir, readdir, rename, rm, rmdir } from 'node:fs/promises'
import { basename, dirname, extname, join } from 'node:path'
import { cutText } from '../../../common/cut-text'
import type { FileResourceRef } from '../../../common/knowledge/file-resources'
import { sha256 } from '../../../platform/sha256'
import { resolveAgentSessionFolders } from '../../config/sessions/agent-session-folders'
import { explainFullDisk } from '../../store/full-disk'
import { copyJudgedFile } from '../../store/path-containment'
import type { FileResourceContext } from './origin-adapters'
import type { FileResourceProjectionService } from './projection-service'

const LONGEST_STEM = 120
/** A name has 255 bytes, of which the mark of a second file takes 11 and the temporary ending 41. */
const NAME_BYTES = 255 - 11 - 41

export interface TurnMaterialization {
  runtimeWorkspaceId: string
  sessionId: string
  turnId: string
  resources: readonly FileResourceRef[]
  context: FileResourceContext
}

/** Gives a turn read-only copies of its files. The agent works on these and never learns where the originals lie. */
export class TurnExecutionWorkspace {
  constructor(private readonly projection: Pick<FileResourceProjectionService, 'resolveForExecution'>) {}

  /** Also for a turn without files: those of the earlier turns go. */
  async materializeTurn(turn: TurnMaterialization): Promise<FileResourceRef[]> {
    const { runtimeWorkspaceId: workspaceId, sessionId, turnId: taskOrRunId, resources, context } = turn
    const { runFolderPath, inputsFolderPath } = resolveAgentSessionFolders({ workspaceId, sessionId, taskOrRunId })
    await removeInputs(dirname(runFolderPath))
    await mkdir(inputsFolderPath, { recursive: true })
    const usedNames = new Set<string>()
    const copies: FileResourceRef[] = []
    for (const resource of resources) {
      const { snapshot } = await this.projection.resolveForExecution(resource.id, context, resource.revision)
      const inputPath = join(inputsFolderPath, uniqueSafeName(resource.displayName, resource.id, usedNames))
      await copyReadOnly(snapshot.absolutePath, inputPath)
      copies.push({ ...resource, inputPath })
    }
    return copies
  }
}

async function removeInputs(sessionFolder: string): Promise<void> {
  const entries = await readdir(sessionFolder, { withFileTypes: true }).catch(() => [])
  const runs = entries.filter(entry => entry.isDirectory()).map(({ name }) => join(sessionFolder, name))
  await Promise.all(
    runs.map(async run => {
      await rm(join(run, 'inputs'), { recursive: true, force: true })
      // A turn that has left something else keeps its folder.
      await rmdir(run).catch(() => {})
    }),
  )
}

function uniqueSafeName(displayName: string, resourceId: string, usedNames: Set<string>): string {
  const cleaned = basename(displayName)
    .replace(/[<>:"/\\|?*\0-\x1f]/g, '_')
    .trim()
  const name = ['', '.', '..'].includes(cleaned) ? 'input' : cleaned
  // What follows a dot in the middle of a long title is no extension.
  const extension = Buffer.byteLength(extname(name)) < NAME_BYTES / 2 ? extname(name) : ''
  let stem = cutText(name.slice(0, name.length - extension.length), LONGEST_STEM)
  while (Buffer.byteLength(stem + extension) > NAME_BYTES) stem = cutText(stem, stem.length - 1)
  const isTaken = usedNames.has((stem + extension).toLowerCase())
  const unique = isTaken ? `${stem}-${sha256(resourceId).slice(0, 10)}${extension}` : stem + extension
  usedNames.add(unique.toLowerCase())
  return unique
}

async function copyReadOnly(source: string, target: string): Promise<void> {
  const temporary = `${target}.${randomUUID()}.tmp`
  try {
    await copyJudgedFile(source, temporary)
    // Not every disk knows modes; the permissions of the turn protect the copy as well.
    await chmod(temporary, 0o444).catch(() => {})
    await rename(temporary, target)
  } catch (error) {
    await rm(temporary, { force: true })
    throw explainFullDisk(error)
  }
}

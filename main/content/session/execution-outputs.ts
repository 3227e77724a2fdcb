import { constants } from 'node:fs'
import { copyFile, lstat, mkdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { AppliedOutput } from '../../../common/content/views'
import { derivedId } from '../../store/derived-id'
import type { ExecutionOrigin } from '../commands/trusted-context'
import { MAX_STAGED_FILES } from '../staging/declarations'
import { scanRegularFiles } from '../staging/folder-scan'
import type { Actor, ContentServices, TurnActor } from './content-services'
import { requireApplied, trustedContext } from './contexts'
import { numberedName, safeFileName } from './file-names'
import { findAttempt, type OutputOperation, recordAttempt } from './output-runs'
import { buildStagedDeclarations, chooseTarget, type TargetChoice } from './output-target'

export interface ExecutionOutputs extends TurnActor, TargetChoice {
  /** The same id under the same root run gets the first success again. */
  operationId: string
  /** Every file below this folder is an output. */
  stagingOutputsPath: string
  origin?: ExecutionOrigin
}

export interface DeclaredFiles extends TurnActor {
  operationId: string
  origin: ExecutionOrigin
  files: { sourcePath: string; displayName: string }[]
}

/** A file on disk, and its path in the revision. */
export interface OutputFile {
  path: string
  sourcePath: string
}

const SCAN_REFUSALS = {
  link: 'Execution output is a symbolic link',
  special: 'Execution output is not a regular file',
}

export function applyExecutionOutputs(services: ContentServices, input: ExecutionOutputs): Promise<AppliedOutput[]> {
  const { stagingOutputsPath: folder, origin = 'script' } = input
  return services.runs.inTurn(input, root =>
    applyOutputFiles(services, { ...input, root, origin, mayRename: true }, async () => {
      const paths = await scanRegularFiles(folder, SCAN_REFUSALS)
      if (paths.length === 0) throw new Error('Persistent execution produced no output file')
      return paths.map(path => ({ path: path.normalize('NFC'), sourcePath: join(folder, path) }))
    }),
  )
}

/** The files of an app's run enter one revision together. The n-th output belongs to the n-th file. */
export async function applyDeclaredFiles(services: ContentServices, input: DeclaredFiles): Promise<AppliedOutput[]> {
  if (input.files.length === 0) return []
  const freeName = distinctNames()
  const files = input.files.map(file => ({ ...file, path: freeName(safeFileName(file.displayName)) }))
  return services.runs.inTurn(input, async root => {
    const outputs: AppliedOutput[] = []
    for (let number = 0; outputs.length < files.length; number++) {
      const batch = files.slice(outputs.length, outputs.length + MAX_STAGED_FILES)
      const operation = { ...input, root, operationId: `${input.operationId}:${number}`, mayRename: true }
      const applied = await applyOutputFiles(services, operation, async () => {
        for (const { sourcePath, displayName } of batch) {
          if ((await lstat(sourcePath)).isFile()) continue
          throw new Error(`Declared execution output is not a regular file: ${displayName}`)
        }
        return batch
      })
      outputs.push(...applied)
    }
    return outputs
  })
}

function distinctNames(): (name: string) => string {
  const taken = new Set<string>()
  return name => {
    let number = 1
    while (taken.has(numberedName(name, number).toLowerCase())) number++
    taken.add(numberedName(name, number).toLowerCase())
    return numberedName(name, number)
  }
}

/**
 * Stages the files and commits them as one revision; the outputs come in their order. The caller holds the session's
 * turn. A replay does not ask for the files, which may be gone by then.
 */
export async function applyOutputFiles(
  services: ContentServices,
  operation: Actor & OutputOperation & TargetChoice & { mayRename: boolean },
  findFiles: () => Promise<OutputFile[]>,
): Promise<AppliedOutput[]> {
  const { runs, staging, module } = services
  const attempt = findAttempt(runs, operation)
  if (Array.isArray(attempt)) return attempt
  const files = await findFiles()
  const paths = files.map(({ path }) => path)
  const target = chooseTarget(services, operation)

  return recordAttempt(runs, operation, { ...attempt, input: { target, outputs: paths } }, async run => {
    const handle = derivedId('stage', 32, ...attempt.idParts)
    const staged = { workspaceId: run.workspaceId, executionRunId: run.id, handle }
    const declarations = buildStagedDeclarations(services, { ...operation, target }, paths)
    const { outputsPath } = await staging.create({ ...staged, declarations })
    try {
      for (const { path, sourcePath } of files) {
        await mkdir(dirname(join(outputsPath, path)), { recursive: true })
        await copyFile(sourcePath, join(outputsPath, path), constants.COPYFILE_FICLONE)
      }
      await staging.seal(staged)
      const { workset, revision, changes, declaredOutputs } = requireApplied(
        await module.apply(trustedContext(operation, operation.origin, run), {
          target,
          proposal: { kind: 'staged_execution_ref', handle },
          idempotencyKey: `script-output:${attempt.idParts.join(':')}`,
        }),
      )
      return declaredOutputs.map(({ displayName, outputKey }) => ({
        rootExecutionRunId: run.rootExecutionRunId,
        executionRunId: run.id,
        worksetId: workset.id,
        revisionId: revision.id,
        displayName,
        outputKey,
        changes,
        previewStatus: 'not_applicable',
      }))
    } catch (error) {
      // The next try stages anew, and the disk may be full.
      await Promise.allSettled([staging.discard(staged)])
      throw error
    }
  })
}

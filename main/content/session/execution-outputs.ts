import { lstat, mkdir, realpath } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { AppliedOutput } from '../../../common/content/views'
import { derivedId } from '../../store/derived-id'
import { copyJudgedFile } from '../../store/path-containment'
import type { ExecutionOrigin } from '../commands/trusted-context'
import { severalAtOnce } from '../several-at-once'
import { scanRegularFiles } from '../staging/folder-scan'
import type { Actor, ContentServices, TurnActor } from './content-services'
import { requireApplied, trustedContext } from './contexts'
import { numberedName, safeFileName } from './file-names'
import { findAttempt, type OutputOperation, recordAttempt } from './output-runs'
import { buildStagedDeclarations, chooseTarget, managedName, type TargetChoice } from './output-target'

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
  /** Its real path. Commands may exchange it for a link at any moment. */
  sourcePath: string
}

/** A commit holds up the whole program, the longer the more files it brings. */
const FILES_A_REVISION = 64
/** Each revision also lists all files of the one before it. */
const REVISIONS_A_WORKSET = 16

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
      const realFolder = await realpath(folder)
      return paths.map(path => ({ path: path.normalize('NFC'), sourcePath: join(realFolder, path) }))
    }),
  )
}

/** The files of an app's run enter few revisions, one as a rule. The n-th output belongs to the n-th file. */
export async function applyDeclaredFiles(services: ContentServices, input: DeclaredFiles): Promise<AppliedOutput[]> {
  if (input.files.length === 0) return []
  const freeName = distinctNames()
  const files = input.files.map(file => ({ ...file, path: freeName(safeFileName(file.displayName)) }))
  return services.runs.inTurn(input, async root => {
    const outputs: AppliedOutput[] = []
    for (let number = 0; outputs.length < files.length; number++) {
      const batch = files.slice(outputs.length, outputs.length + FILES_A_REVISION)
      const forceNewWorkset = number > 0 && number % REVISIONS_A_WORKSET === 0
      const operationId = `${input.operationId}:${number}`
      const operation = { ...input, root, operationId, mayRename: true, forceNewWorkset }
      const applied = await applyOutputFiles(services, operation, async () => {
        const sources: OutputFile[] = []
        for (const { path, sourcePath, displayName } of batch) {
          if (!(await lstat(sourcePath)).isFile()) {
            throw new Error(`Declared execution output is not a regular file: ${displayName}`)
          }
          sources.push({ path, sourcePath: await realpath(sourcePath) })
        }
        return sources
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
      await severalAtOnce(files, async ({ path, sourcePath }, position) => {
        const outputPath = join(outputsPath, managedName(path, position))
        await mkdir(dirname(outputPath), { recursive: true })
        await copyJudgedFile(sourcePath, outputPath)
      })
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

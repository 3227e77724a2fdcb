/*
 * Runs a Python or Node script from the model over chosen files and reports the path of the one
 * file it has to produce. handleTransformData refuses unsuitable paths first, then writes the
 * script to a temporary folder of its own. runScript probes the runtime, starts the script under
 * confineTransform and compares the output file's state before and after. The temporary folder is
 * removed however the run ends.
 */
import { statSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import type { z } from 'zod'
import { probeScriptRuntime } from '../../environments/runtime-probe'
import { executeScriptProcess, type ScriptProcessResult } from '../../environments/script-process'
import { createScriptRuntimeEnv, resolveScriptRuntime, type ScriptRuntime } from '../../environments/script-runtimes'
import { openTemporaryFolder, removeTemporaryFolder } from '../../environments/temporary-folders'
import { isPathWithinDirectoryForCreation } from '../../store/path-containment'
import type { SessionToolContext } from '../session-server/session-tool-context'
import type { TransformDataSchema } from '../session-server/session-tool-schemas'
import {
  errorResponse,
  failureReason,
  type SessionToolResult,
  structuredErrorResponse,
  successResponse,
} from '../tool-result'
import { isFileResourceInput, resolveTransformInput } from './transform-inputs'
import { confineTransform } from './transform-sandbox'

const TRANSFORM_DATA_TIMEOUT_MS = 30_000
const MAX_ERROR_CHARS = 2000
/**
 * One more than the longest excerpt, so the cuts at 2000 characters for a failure and 500 for a
 * success both have enough to take from.
 */
const MAX_CAPTURE_CHARS = MAX_ERROR_CHARS + 1
const MAX_OUTPUT_CHARS = 500

type Input = z.output<typeof TransformDataSchema>

/** Runs the model's script over files of the session. Its one result is a file in the run's data folder. */
export async function handleTransformData(
  context: SessionToolContext,
  input: Input,
  signal?: AbortSignal,
): Promise<SessionToolResult> {
  const { inputFiles, outputFile } = input
  const dataFolder = context.workspaceDataPath
  // One such input refuses the whole call, and it does so before the data folder is created.
  if (inputFiles.some(file => isFileResourceInput(file, context))) {
    return structuredErrorResponse({
      code: 'FILE_RESOURCE_TOOL_REQUIRED',
      stage: 'validate',
      message:
        'transform_data does not resolve File Resource aliases. Use the exact current-turn inputPath with Bash or the selected Skill command.',
      retryable: false,
      nextAction: 'retry_with_new_operation',
      executionState: 'not_started',
    })
  }
  await mkdir(dataFolder, { recursive: true })
  // An absolute outputFile replaces the data folder here, and one with ../ climbs out of it, so
  // the resolved path is what has to be checked.
  const outputPath = resolve(dataFolder, outputFile)
  if (!isPathWithinDirectoryForCreation(outputPath, dataFolder)) {
    return errorResponse(`outputFile must be within the session-owned run data directory. Got: ${outputFile}`)
  }
  const inputPaths: string[] = []
  // The first input that can't be resolved ends the call. The order is kept, as the script knows
  // its inputs only by their position.
  for (const file of inputFiles) {
    const found = resolveTransformInput(file, context)
    if ('error' in found) return errorResponse(found.error)
    inputPaths.push(found.path)
  }

  // One folder for each call, so that parallel calls don't overwrite each other's script, which
  // has a fixed name.
  const temporaryFolder = openTemporaryFolder()
  try {
    const scriptPath = join(temporaryFolder, input.language === 'python3' ? 'script.py' : 'script.js')
    await writeFile(scriptPath, input.script, { mode: 0o600 })
    // The await is needed: without it the finally block would remove the folder while the script
    // still runs, and a rejection would pass the catch by. The output path goes last, after
    // however many inputs there are.
    return await runScript(context, input, [scriptPath, ...inputPaths, outputPath], temporaryFolder, signal)
  } catch (error) {
    return errorResponse(`Error running script: ${failureReason(error)}`)
  } finally {
    await removeTemporaryFolder(temporaryFolder)
  }
}

async function runScript(
  context: SessionToolContext,
  { language, outputFile }: Input,
  args: string[],
  temporaryFolder: string,
  signal: AbortSignal | undefined,
): Promise<SessionToolResult> {
  const cwd = context.workspaceDataPath
  const runtime = resolveScriptRuntime(language, {}, context.runtimeEnv)
  const env = createScriptRuntimeEnv({ language, dataDir: cwd }, context.runtimeEnv)
  // A runtime that can't be started is reported before the script has run, so the model learns
  // that the fault is not in its code and that nothing was done.
  const probe = await probeScriptRuntime({ language, runtime, env: context.runtimeEnv })
  if (probe.status !== 'ready') {
    return structuredErrorResponse({
      code: 'FILE_EXECUTION_RUNTIME_UNAVAILABLE',
      stage: 'prepare',
      message: probe.error ?? 'Runtime launch probe failed.',
      retryable: false,
      nextAction: 'ask_user',
      executionState: 'not_started',
    })
  }
  const command = { command: runtime.command, args: [...runtime.argsPrefix, ...args] }
  const outputPath = resolve(cwd, outputFile)
  // An earlier call's file stays where it is: it may be this script's input.
  const earlierVersion = versionOf(outputPath)
  const result = await executeScriptProcess({
    ...confineTransform(command, context, temporaryFolder),
    cwd,
    env,
    timeoutMs: TRANSFORM_DATA_TIMEOUT_MS,
    maxCaptureChars: MAX_CAPTURE_CHARS,
    endsChildren: true,
    signal,
  })
  // Has to come before the look at the output file: a script that was killed or failed may have
  // left half a file, which must not be reported as a result.
  if (result.timedOut || result.code !== 0) return errorResponse(describeFailure(result))

  const output = result.stdout.slice(0, MAX_OUTPUT_CHARS)
  const version = versionOf(outputPath)
  // Undefined means that no regular file is there; an equal version means that the file is still
  // the earlier call's. A script that writes the same content again gets a new change time and
  // passes.
  if (version === undefined || version === earlierVersion) {
    return errorResponse(`Script completed but output file was not created: ${outputFile}\n\nStdout: ${output}`)
  }
  return successResponse(describeSuccess(outputPath, runtime, output))
}

/** Changes whenever the file is written. */
function versionOf(path: string): string | undefined {
  // The bigint form is what offers ctimeNs, which tells apart two writes within the same
  // millisecond. A missing file gives undefined here instead of an exception.
  const info = statSync(path, { throwIfNoEntry: false, bigint: true })
  // The inode number also shows a file that was put in the old one's place. A folder of that name
  // counts as no output.
  return info?.isFile() ? `${info.ino}:${info.ctimeNs}` : undefined
}

function describeFailure({ stdout, stderr, code, timedOut }: ScriptProcessResult): string {
  // Error output is preferred, as it usually holds the reason; a script that wrote nothing at all
  // gets the fixed sentence.
  const output = (stderr || stdout || 'Script exited with non-zero code').slice(0, MAX_ERROR_CHARS)
  return timedOut
    ? `Script timed out after ${TRANSFORM_DATA_TIMEOUT_MS / 1000}s and was killed.\n${output}`
    : `Script failed (exit code ${code}):\n${output}`
}

/**
 * Output of nothing but white space is left out together with its heading.
 */
const describeSuccess = (outputPath: string, { command, source }: ScriptRuntime, output: string): string =>
  [
    `Output written to: ${outputPath}`,
    `Runtime: ${command} (source: ${source})`,
    '',
    'Use this absolute path as the "src" value in your datatable, spreadsheet, html-preview, pdf-preview, or image-preview block.',
    ...(output.trim() ? ['', 'Stdout:', output] : []),
  ].join('\n')

import { type SpawnSyncOptionsWithStringEncoding, spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { errorText } from '../../../common/error-text'
import { host } from '../../../platform/commands/host'
import { debug } from '../../logging/debug-logger'
import { type PowerShellParseResult, PowerShellParseResultSchema } from './powershell-tree'

const PARSER_SCRIPT = 'parse-powershell.ps1'
const PROBE_TIMEOUT_MS = 5_000
const PARSE_TIMEOUT_MS = 10_000
const MAX_OUTPUT_BYTES = 10 * 1024 * 1024

let validatorRoot: string | undefined
/** Null when the machine has none. */
let powershellPath: string | null | undefined
/** One tool call asks for the tree of its command several times, and each parse starts a process. */
let lastParse: { command: string; result: PowerShellParseResult } | undefined

/** Names the folder that holds the parser script. Start-up calls this once. */
export function setPowerShellValidatorRoot(folder: string): void {
  validatorRoot = folder
}

/** For tests: forgets what was found on the machine. */
export function resetPowerShell(): void {
  validatorRoot = undefined
  powershellPath = undefined
  lastParse = undefined
}

const options = {
  encoding: 'utf8',
  stdio: ['ignore', 'pipe', 'pipe'],
  windowsHide: true,
} satisfies SpawnSyncOptionsWithStringEncoding

/** Looks for PowerShell once in the life of the process. */
export function isPowerShellAvailable(): boolean {
  powershellPath ??= findPowerShell()
  return powershellPath !== null
}

function findPowerShell(): string | null {
  const windowsFolder = process.env.SystemRoot || process.env.SYSTEMROOT || 'C:\\Windows'
  const windowsPowerShell = `${windowsFolder}\\System32\\WindowsPowerShell\\v1.0\\powershell.exe`
  const candidates = ['pwsh', 'powershell', ...(host.platform === 'win32' ? [windowsPowerShell] : [])]
  const found = candidates.find(candidate => {
    const line = `"${candidate}" -NoProfile -NonInteractive -Command "exit 0"`
    return spawnSync(line, { ...options, shell: true, timeout: PROBE_TIMEOUT_MS }).status === 0
  })
  debug(
    found ? '[PowerShellValidator] Found PowerShell:' : '[PowerShellValidator] PowerShell not available',
    found ?? '',
  )
  return found ?? null
}

/** PowerShell's own reading of a command, which is not run. */
export function parseCommand(command: string): PowerShellParseResult {
  if (lastParse?.command !== command) lastParse = { command, result: parse(command) }
  return lastParse.result
}

const failure = (error: string): PowerShellParseResult => ({ success: false, error })

function parse(command: string): PowerShellParseResult {
  if (!powershellPath) return failure('PowerShell not available')
  try {
    if (!validatorRoot) {
      throw new Error('PowerShell validator root not set. Call setPowerShellValidatorRoot() at startup.')
    }
    // The default policy of Windows runs no scripts. A command that begins with "-" or holds quotes reaches the script
    // intact only in a form without either.
    const encoded = Buffer.from(command, 'utf8').toString('base64')
    const script = ['-ExecutionPolicy', 'Bypass', '-File', join(validatorRoot, PARSER_SCRIPT), '-Command', encoded]
    const { error, status, stdout, stderr } = spawnSync(powershellPath, ['-NoProfile', '-NonInteractive', ...script], {
      ...options,
      timeout: PARSE_TIMEOUT_MS,
      maxBuffer: MAX_OUTPUT_BYTES,
      killSignal: 'SIGKILL',
    })
    if (error) return failure(`Failed to spawn PowerShell: ${error.message}`)
    if (status !== 0 && !stdout) return failure(stderr || `PowerShell exited with code ${status}`)
    return readOutput(stdout)
  } catch (error) {
    return failure(`PowerShell execution failed: ${errorText(error)}`)
  }
}

function readOutput(output: string): PowerShellParseResult {
  try {
    return PowerShellParseResultSchema.parse(JSON.parse(output))
  } catch (error) {
    return failure(`Failed to parse PowerShell output: ${errorText(error)}`)
  }
}

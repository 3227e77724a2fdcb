import { executeScriptProcess } from '../../environments/script-process'
import { extractUrls, type ProgramOutput, stripAnsi } from './connector-output'

export const MAX_PROCESS_OUTPUT_CHARS = 1_000_000
const MAX_LINE_CHARS = 64_000

export interface CliProcessOptions {
  cwd: string
  env: NodeJS.ProcessEnv
  timeoutMs: number
  /** Hears each https address once, while the program runs. When it fails, the program is ended and the run fails. */
  onUrl?(url: string): Promise<void>
}

export interface CliProcessResult extends ProgramOutput {
  /** How many different addresses `onUrl` heard. */
  urlCount: number
}

/** Runs a vendor's program. Its exit code is for the caller to judge; a time-out ends it with all its children. */
export async function runCliProcess(
  command: string,
  args: readonly string[],
  { onUrl, ...options }: CliProcessOptions,
): Promise<CliProcessResult> {
  const failure = new AbortController()
  const calls = new Map<string, Promise<void> | undefined>()
  const unfinished = { stdout: '', stderr: '' }
  const scan = (line: string) => {
    for (const url of extractUrls(stripAnsi(line))) {
      if (calls.has(url)) continue
      calls.set(
        url,
        onUrl?.(url).catch(error => failure.abort(error)),
      )
    }
  }
  const watch = (stream: keyof typeof unfinished, piece: string) => {
    const lines = (unfinished[stream] + piece).split(/[\r\n]/)
    unfinished[stream] = lines.pop()?.slice(-MAX_LINE_CHARS) ?? ''
    lines.forEach(scan)
  }

  const { code, stdout, stderr, timedOut } = await executeScriptProcess({
    ...options,
    command,
    args,
    maxCaptureChars: MAX_PROCESS_OUTPUT_CHARS,
    signal: failure.signal,
    onOutput: onUrl && watch,
  })
  if (timedOut) throw new Error('等待授权超时，请确认已在浏览器完成授权后重试')
  Object.values(unfinished).forEach(scan)
  await Promise.all(calls.values())
  failure.signal.throwIfAborted()
  return { status: code, stdout: stripAnsi(stdout), stderr: stripAnsi(stderr), urlCount: calls.size }
}

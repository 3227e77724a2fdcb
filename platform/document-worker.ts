/*
 * Runs a script on one document in a child process with limits on memory, time and output, and
 * sorts what comes of it into five ends. The child's output is gathered until its streams close
 * and is then parsed as a single JSON answer. A timeout or too much output settles the promise
 * earlier. Callers can pass the finished run to `obstacleOf`, which narrows it to the reason why
 * there is nothing to read.
 */
import { spawn } from 'node:child_process'
import { errorText } from '../common/error-text'
import { endingsOf } from '../common/file-kinds'
import { isRecord } from '../common/is-record'

/** Tells the agent program where the worker's script lies. */
export const DOCUMENT_WORKER_ENV = 'KORVANE_DOCUMENT_WORKER'
/** Below the application's folder. */
export const DOCUMENT_WORKER_FILE = 'dist/main/document-worker.js'
export const DOCUMENT_EXTENSIONS: readonly string[] = endingsOf(kind => kind.reading === 'reader').map(
  ending => `.${ending}`,
)

export const MAX_DOCUMENT_CHARS = 900_000
export const DOCUMENT_WORKER_MEMORY_MB = 1024
const TIMEOUT_MS = 60_000
/**
 * Four bytes for each allowed character, and 1 MiB to spare: 900,000 * 4 + 1,048,576 = 4,648,576
 * bytes.
 */
const MAX_OUTPUT_BYTES = MAX_DOCUMENT_CHARS * 4 + 1024 * 1024
const KEPT_COMPLAINT_CHARS = 4_000

/** What the worker prints. A document without text gives an empty one. */
export type DocumentWorkerAnswer = { ok: true; markdown: string } | { ok: false; message: string; tooLarge: boolean }

export type DocumentWorkerRun =
  | { end: 'text'; markdown: string }
  | { end: 'too-large' }
  | { end: 'timeout' }
  | { end: 'unreadable'; message: string }
  | { end: 'crash'; code: number | null; detail: string }

export type TextObstacle = 'no-text' | 'too-large' | 'timeout' | 'empty' | 'locked' | 'damaged'

/** Why a document gives nothing to read. Nothing when it does. */
export function obstacleOf(run: DocumentWorkerRun): TextObstacle | undefined {
  if (run.end === 'text') return run.markdown.trim() ? undefined : 'no-text'
  if (run.end === 'crash') return 'damaged'
  // What is left here is 'too-large' or 'timeout', which have the same names in both types.
  if (run.end !== 'unreadable') return run.end
  if (/file is empty/i.test(run.message)) return 'empty'
  // A message that matches neither pattern counts as damage.
  return /password|encrypted/i.test(run.message) ? 'locked' : 'damaged'
}

/** Turns a stranger's document into text in a process of its own. Fails only when that is stopped or can't start. */
export function runDocumentWorker(
  script: string,
  path: string,
  { signal, timeoutMs = TIMEOUT_MS }: { signal?: AbortSignal; timeoutMs?: number } = {},
): Promise<DocumentWorkerRun> {
  return new Promise((resolve, reject) => {
    const child = spawn(process.execPath, [`--max-old-space-size=${DOCUMENT_WORKER_MEMORY_MB}`, script, path], {
      // Our environment holds credentials.
      env: { LD_LIBRARY_PATH: process.env.LD_LIBRARY_PATH },
      stdio: ['ignore', 'pipe', 'pipe'],
      windowsHide: true,
      signal,
      killSignal: 'SIGKILL',
    })
    const kill = () => void child.kill('SIGKILL')
    // The promise settles only once, so the 'close' event that follows the kill can't replace this
    // end.
    const giveUp = (end: 'timeout' | 'too-large') => {
      kill()
      resolve({ end })
    }
    const timer = setTimeout(giveUp, timeoutMs, 'timeout')
    // Without this, a child still at work could outlive the program.
    process.once('exit', kill)

    const output: Buffer[] = []
    let outputBytes = 0
    let complaints = ''
    child.stdout.on('data', (piece: Buffer) => {
      outputBytes += piece.length
      if (outputBytes > MAX_OUTPUT_BYTES) giveUp('too-large')
      else output.push(piece)
    })
    child.stderr.setEncoding('utf8').on('data', (piece: string) => {
      // Keeps the end of the error output, however much the child writes.
      complaints = (complaints + piece).slice(-KEPT_COMPLAINT_CHARS)
    })
    // An aborted signal also arrives here, as an AbortError.
    child.on('error', reject)
    // Unlike 'exit', 'close' waits until the output streams have ended, so no piece is missing
    // from the answer.
    child.once('close', code => {
      clearTimeout(timer)
      process.off('exit', kill)
      try {
        // A valid answer counts whatever the exit code was. Empty or broken output throws and is
        // sorted below.
        resolve(parseAnswer(Buffer.concat(output).toString()))
      } catch (error) {
        // A worker that hit its memory limit leaves no answer, only this complaint from V8.
        if (complaints.includes('heap out of memory')) resolve({ end: 'too-large' })
        else resolve({ end: 'crash', code, detail: complaints.trim() || errorText(error) })
      }
    })
  })
}

function parseAnswer(output: string): DocumentWorkerRun {
  const answer: unknown = JSON.parse(output)
  const { ok, markdown, message, tooLarge } = isRecord(answer) ? answer : ({} as Record<string, unknown>)
  if (ok === true && typeof markdown === 'string') return { end: 'text', markdown }
  // The throw lands in the catch of the 'close' handler, so an answer of the wrong shape ends as a
  // crash.
  if (ok !== false || typeof message !== 'string') throw new Error('Invalid document worker response.')
  return tooLarge === true ? { end: 'too-large' } : { end: 'unreadable', message }
}

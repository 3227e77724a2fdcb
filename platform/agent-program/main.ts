import { Console } from 'node:console'
import { setTimeout as pause } from 'node:timers/promises'
import { type ParentFrame, type ProgramOptions, readFrames, writeFrame } from '../agent-sdk/protocol'
import type { SdkUserMessage } from '../agent-sdk/types'
import { redactCredentialText } from '../journal/redaction'
import { prepareFetch } from './network'
import { ParentLink } from './parent-link'
import { installProviderRecorder } from './provider-recorder'
import { type QueryStart, runQuery } from './query-run'
import { connectRemoteServers } from './remote-servers'
import { enterRoom } from './room'

// The application reads the standard output line by line, and shows the error output when this program fails.
globalThis.console = new Console(process.stderr)
process.removeAllListeners('warning')

// An application that is gone reads nothing; the end of its input tells the same.
process.stdout.on('error', () => {})

/** What tools may take to end their children. */
const STOP_MS = 2_000

const { env } = process
const ended = new AbortController()
let query: QueryStart | undefined
let answering: Promise<unknown> | undefined

async function leave(exitCode: number, reason = ''): Promise<never> {
  if (reason) await new Promise(resolve => process.stderr.write(`${redactCredentialText(reason)}\n`, resolve))
  process.exit(exitCode)
}

const crash = (error: unknown): Promise<never> =>
  leave(1, error instanceof Error ? (error.stack ?? error.message) : String(error))

process.on('uncaughtException', crash)
process.on('unhandledRejection', crash)
// The user's stop. Leaving this way, the conversation still keeps what has come of an answer.
process.on('SIGTERM', () => process.exit(143))

async function prepare(options: ProgramOptions): Promise<QueryStart> {
  enterRoom(options.sandbox?.room)
  await prepareFetch(env)
  const servers = connectRemoteServers(options.mcpServers, env)
  return { parent: new ParentLink(process.stdout), options, env, servers, signal: ended.signal }
}

async function answer(start: QueryStart, message: SdkUserMessage): Promise<void> {
  try {
    await runQuery(start, message)
  } catch (error) {
    if (!ended.signal.aborted) await crash(error)
  }
  await (await start.servers).close()
}

installProviderRecorder()
for await (const frame of readFrames<ParentFrame>(process.stdin)) {
  if (frame.type === 'start') query = await prepare(frame.options)
  else if (!query) await leave(1, `The first frame must be "start", not "${frame.type}"`)
  else if (frame.type === 'user') answering = answer(query, frame.message).then(() => leave(0))
  else if (frame.type === 'status') {
    query.servers.then(({ status }) => writeFrame(process.stdout, { type: 'answer', id: frame.id, answer: status }))
  } else query.parent.take(frame)
}
// The application is gone, or it has its result and wants no more.
if (!query?.parent.hasResult) ended.abort()
await Promise.race([answering, pause(STOP_MS)])
await leave(0)

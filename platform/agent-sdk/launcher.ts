import { type ChildProcess, type SpawnOptionsWithoutStdio, spawn } from 'node:child_process'
import { Readable, Writable } from 'node:stream'

/** The system's own failure, when a program could not be started. */
export interface StartFailure {
  message: string
  code?: string
  syscall?: string
}

export interface ChildListener {
  started(pid: number): void
  failed(failure: StartFailure): void
  stderr(text: string): void
  exited(code: number | null, signal: NodeJS.Signals | null): void
}

interface Launch {
  command: string
  args: string[]
  options: SpawnOptionsWithoutStdio
}

type Order = ({ type: 'start' } & Launch) | { type: 'write'; text: string } | { type: 'end' | 'read' }

type Report =
  | { type: 'started'; pid: number }
  | { type: 'failed'; failure: StartFailure }
  | { type: 'stdout' | 'stderr'; text: string }
  | { type: 'exited'; code: number | null; signal: NodeJS.Signals | null }
  | { type: 'closed' }

/** Work in the background can hold a child's output open after its end. */
const LAST_OUTPUT_MS = 1_000

// It ends with us, however we end, and so closes its children's input. Output waits until the piece before is read, and
// then goes out in one piece. When it is complete is judged here, where nothing holds the event loop: a busy reader must
// not lose the last words.
const LAUNCHER = `
const { spawn } = require('node:child_process')
const children = new Map()
process.on('disconnect', () => process.exit())
process.on('message', ({ id, type, text, ...launch }) => {
  if (type === 'start') start(id, launch)
  else if (type === 'write') children.get(id)?.stdin.write(text)
  else if (type === 'end') children.get(id)?.stdin.end()
  else children.get(id)?.passOutput(true)
})
function start(id, { command, args, options }) {
  const tell = (type, facts) => process.send({ id, type, ...facts })
  const fail = ({ message, code, syscall }) => tell('failed', { failure: { message, code, syscall } })
  try {
    const child = spawn(command, args, options).on('error', fail)
    if (child.pid === undefined) return
    const { stdin, stdout, stderr } = child
    let isWanted = true
    let hasExited = false
    let lastOutput
    const passOutput = (wanted = isWanted) => {
      isWanted = wanted
      const text = isWanted || hasExited ? stdout.read() : null
      if (text === null) return
      isWanted = false
      tell('stdout', { text })
    }
    children.set(id, { stdin, passOutput })
    tell('started', { pid: child.pid })
    stdin.on('error', () => {})
    stderr.setEncoding('utf8').on('data', text => tell('stderr', { text }))
    stdout.setEncoding('utf8').on('readable', () => passOutput())
    child.on('exit', (code, signal) => {
      tell('exited', { code, signal })
      hasExited = true
      passOutput()
      const leave = () => [stdout, stderr].forEach(output => output.destroy())
      // What lies in the pipe is read between the timer and this.
      lastOutput = setTimeout(() => setImmediate(leave), ${LAST_OUTPUT_MS})
    })
    child.on('close', () => {
      clearTimeout(lastOutput)
      children.delete(id)
      tell('closed')
    })
  } catch (error) {
    fail(error)
  }
}`

class Launcher {
  hasEnded = false
  private readonly children = new Map<number, (report: Report) => void>()
  private readonly process: ChildProcess
  private lastId = 0

  constructor() {
    this.process = spawn(process.execPath, ['-e', LAUNCHER], {
      // Our environment holds credentials.
      env: { LD_LIBRARY_PATH: process.env.LD_LIBRARY_PATH },
      stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
      // Ctrl+C in the terminal goes to us, and we end the turns in good order.
      detached: process.platform !== 'win32',
      windowsHide: true,
    })
    this.process.unref()
    this.process.on('message', (report: Report & { id: number }) => this.hear(report.id, report))
    this.process.on('error', ({ message }) => this.end(message))
    this.process.once('disconnect', () => this.end('the launcher has ended'))
  }

  /** Answers with the way to give orders to this child. */
  start(launch: Launch, listener: (report: Report) => void): (order: Order) => void {
    const id = ++this.lastId
    this.children.set(id, listener)
    this.process.channel?.ref()
    const send = (order: Order) => {
      // A message is lost only with the launcher, whose end is heard.
      if (this.process.connected) this.process.send({ id, ...order }, () => {})
    }
    send({ type: 'start', ...launch })
    return send
  }

  private hear(id: number, report: Report): void {
    const listener = this.children.get(id)
    if (isLast(report)) this.children.delete(id)
    // Without children it keeps nobody alive.
    if (this.children.size === 0) this.process.channel?.unref()
    listener?.(report)
  }

  private end(message: string): void {
    this.hasEnded = true
    for (const id of this.children.keys()) this.hear(id, { type: 'failed', failure: { message } })
  }
}

const isLast = ({ type }: Report): boolean => type === 'closed' || type === 'failed'

let launcher: Launcher | undefined

/**
 * Has a small process start a child. `spawn` copies the calling process, which stands still meanwhile, the longer the
 * more memory it has; also when another of its threads calls. `stdout` ends after the child and all its output.
 */
export function launchChild(launch: Launch, listener: ChildListener): { stdin: Writable; stdout: Readable } {
  if (!launcher || launcher.hasEnded) launcher = new Launcher()
  const send = launcher.start(launch, report => {
    if (report.type === 'started') listener.started(report.pid)
    else if (report.type === 'failed') listener.failed(report.failure)
    else if (report.type === 'stdout') stdout.push(report.text, 'utf8')
    else if (report.type === 'stderr') listener.stderr(report.text)
    else if (report.type === 'exited') listener.exited(report.code, report.signal)
    if (isLast(report)) stdout.push(null)
  })
  const stdout = new Readable({ encoding: 'utf8', read: () => send({ type: 'read' }) })
  const stdin = new Writable({
    decodeStrings: false,
    write(text: string, _encoding, done) {
      send({ type: 'write', text })
      done()
    },
    final(done) {
      send({ type: 'end' })
      done()
    },
  })
  return { stdin, stdout }
}

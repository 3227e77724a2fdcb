/*
 * Runs a flow's Python code in one child process that can use Chrome while it runs. Each request
 * is a line of JSON on the child's stdin. A line on its stdout is either a browser call, which is
 * answered on stdin, or the final answer, which settles the promise in `waiting`. The run's
 * variables go along with each request and are updated from its answer. There is room for one
 * waiting request, so one has to end before the next begins.
 */
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import { resolve } from 'node:path'
import { createInterface } from 'node:readline'
import { EXECUTOR_ENVIRONMENT } from '../../../common/apps/executor-contract'
import { isRecord } from '../../../common/is-record'
import { findProgram } from '../../agent-program/find-program'
import { commandEnvironment } from '../../child-environment'
import { reasonOf } from '../../chrome/reason-of'
import { RunFailure, within } from '../flow/interruptions'
import type { LocalFiles } from '../flow/local-files'
import type { Tabs } from '../flow/tabs'
import { BrowserCalls } from './browser-calls'
import hostSource from './host.py?raw'

const OUTSIDE = 'outside:'
/**
 * How long interrupted code has to answer before its process is killed.
 */
const INTERRUPTING_SECONDS = 2

interface Surroundings {
  folder: string
  openDebugPort(): Promise<number>
  /** `self.outputParameters`; what the code writes there comes back. */
  values: Map<string, unknown>
  tabs: Tabs
  localFiles: LocalFiles
  print(line: string): void
}

type Answer = { value?: unknown; fields?: unknown; error?: string }

const noPython = () => new RunFailure('这个应用需要 Python 3，但本机没有找到。请安装后再运行')

/** The one Python of a run. It starts with the first piece of code, and its `self` lasts to the end. */
export class PythonHost {
  /**
   * Empty before the first request and after the process has ended. The next request then starts a
   * new one.
   */
  private child?: ChildProcessWithoutNullStreams
  private waiting?: { resolve(answer: Answer): void; reject(error: Error): void }
  private readonly browser: BrowserCalls

  constructor(private readonly surroundings: Surroundings) {
    this.browser = new BrowserCalls(surroundings)
  }

  /** Statements. 0 seconds set no limit. */
  run(code: string, seconds: number): Promise<unknown> {
    return this.request('exec', code, seconds)
  }

  evaluate(expression: string, seconds: number): Promise<unknown> {
    return this.request('eval', expression, seconds)
  }

  /**
   * The field is cleared at once, so the exit that follows is ignored by `end` below.
   */
  close(): void {
    this.child?.kill('SIGKILL')
    this.child = undefined
  }

  private async request(mode: 'exec' | 'eval', text: string, seconds: number): Promise<unknown> {
    const { folder, values } = this.surroundings
    // "outside: job.py" gives "job.py", read from the run's folder. Without the prefix, or with
    // nothing after it, the text itself is the code.
    const file = text.trim().startsWith(OUTSIDE) && text.trim().slice(OUTSIDE.length).trim()
    const code = file ? await readFile(resolve(folder, file), 'utf8') : text
    // This has to come before the code runs, because its `get` calls are checked against the code
    // recorded here.
    this.browser.authorsCode.add(code)
    this.child ??= this.start()
    const { child } = this
    // Nothing is awaited between the start and this line, so even a failure to spawn, which is
    // told in a later tick, finds a request to reject.
    const answer = new Promise<Answer>((resolve, reject) => {
      this.waiting = { resolve, reject }
    })
    // Only an expression is trimmed. Statements keep their leading blanks, since indentation has a
    // meaning in Python.
    const request = { mode, code: mode === 'eval' ? code.trim() : code, fields: Object.fromEntries(values) }
    child.stdin.write(`${JSON.stringify(request)}\n`)
    const { value, fields, error } = await within(seconds, answer).catch(async failure => {
      // Interrupted, the code loses nothing but itself. Killed, it takes the run's variables along.
      child.kill('SIGINT')
      // An answer that still comes is used up here and can't be taken for that of the next
      // request.
      await within(INTERRUPTING_SECONDS, answer).catch(() => this.close())
      throw failure
    })
    // After an error the variables on this side stay as they were.
    if (error !== undefined) throw new Error(error)
    // Fields are added or replaced. A name missing from the answer keeps its old value here.
    if (isRecord(fields)) for (const [name, field] of Object.entries(fields)) values.set(name, field)
    return value
  }

  private start(): ChildProcessWithoutNullStreams {
    const { folder, print } = this.surroundings
    // By its path: Windows looks for a mere name in the result folder first, and that one receives downloads.
    const interpreter = process.env[EXECUTOR_ENVIRONMENT.python] || findProgram('python3', process.env)
    if (!interpreter) throw noPython()
    // With -u Python doesn't buffer its output, so a browser call arrives as soon as it is
    // written.
    const child = spawn(interpreter, ['-u', '-c', hostSource], {
      cwd: folder,
      env: { ...commandEnvironment(process.env), PYTHONIOENCODING: 'utf-8' },
      windowsHide: true,
    })
    const end = (error: Error) => {
      // Only the first end of the present process counts, not one that was closed or has been
      // replaced.
      if (this.child !== child) return
      this.child = undefined
      this.waiting?.reject(error)
    }
    child.once('error', () => end(noPython()))
    child.once('exit', () => end(new Error('Python 意外退出')))
    // Its end is told by the two above.
    child.stdin.on('error', () => {})
    // stdout is taken up by the messages, so only stderr is passed on as printed lines.
    createInterface({ input: child.stderr }).on('line', print)
    createInterface({ input: child.stdout }).on('line', line => {
      // A line that isn't JSON makes the waiting request fail.
      this.receive(line, child).catch(error => this.waiting?.reject(error))
    })
    return child
  }

  private async receive(line: string, child: ChildProcessWithoutNullStreams): Promise<void> {
    const message = JSON.parse(line)
    if (!message.call) return this.waiting?.resolve(message)
    const answer = await this.browser.call(message.call, message.arguments).then(
      value => ({ value }),
      error => {
        // A RunFailure ends the request on this side too, so the Python code can't catch it and
        // carry on.
        if (error instanceof RunFailure) this.waiting?.reject(error)
        return { error: reasonOf(error) }
      },
    )
    // The number is the one that came with the call, and the reply goes to the process that asked,
    // even if another has taken its place.
    child.stdin.write(`${JSON.stringify({ ...answer, number: message.number })}\n`)
  }
}

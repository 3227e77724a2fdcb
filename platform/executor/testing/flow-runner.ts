import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { readFileSync, writeFileSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { join, resolve } from 'node:path'
import { WebSocketServer } from 'ws'
import {
  type ActuatorStatus,
  type ActuatorTaskFile,
  EXECUTOR_ENVIRONMENT,
  type RunReceiptFile,
  receiptFileName,
} from '../../../common/apps/executor-contract'
import { type CollectDataParam, OptionType } from '../../../common/apps/task-document'
import { column, type FlowStep, layOut, outputsOf } from '../../cloud/seeds/apps/flow'
import { findChromium } from '../../desktop-shell/chromium/process'
import { encryptJsonToBase64 } from '../../payload-cipher'

const EXECUTOR = resolve(import.meta.dirname, '../../../dist/executor/index.js')
const KEY = 'k'.repeat(32)
const IV = 'i'.repeat(16)

type Parameters = Record<string, unknown>

export const step = (option: OptionType, parameters: Parameters, ...steps: FlowStep[]): FlowStep => ({
  option,
  parameters: { wait: 0, historyWait: 0, ...parameters },
  steps,
})

export const field = (name: string, xpath: string, changes: Partial<CollectDataParam> = {}): CollectDataParam =>
  column(name, xpath, '', { relative: false, ...changes })

export const extract = (...params: CollectDataParam[]): FlowStep => step(OptionType.COLLECT_DATA, { params })

export interface FlowOptions {
  document?: Parameters
  file?: Partial<ActuatorTaskFile>
  env?: NodeJS.ProcessEnv
}

/** Starts the built executor as the program does, and listens in its place. Chrome stays open unless told otherwise. */
export async function startFlow(folder: string, steps: FlowStep[], { document, file, env }: FlowOptions = {}) {
  const graph = layOut('app', steps)
  const recorded = graph.filter(({ parameters }) => parameters.recordASField === 1)
  const task: ActuatorTaskFile = {
    user_id: '',
    app_id: 'app',
    app_version: '1.0.0',
    app_name: '试验',
    wkp_code: 'partner',
    task_id: randomUUID(),
    schema: encryptJsonToBase64({ graph, ...document }, KEY, IV, true),
    user_dir: join(folder, 'profile'),
    is_close_chrome: 0,
    remote_debug_port: 0,
    data_dir: join(folder, 'data'),
    browser_path: findChromium(),
    browser_engine: 'playwright',
    input_params: [],
    output_params: [
      ...outputsOf(graph),
      ...recorded.map(({ id, title, parameters }) => {
        return { id, name: title, desc: '', type: String(parameters.paraType), recordASField: 1, exampleValue: '' }
      }),
    ],
    user_files: [],
    is_own_app: true,
    ...file,
  }
  const taskPath = join(folder, `${task.task_id}.t`)
  writeFileSync(taskPath, JSON.stringify(task))

  const statuses: ActuatorStatus[] = []
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0 })
  server.on('connection', socket => socket.on('message', frame => statuses.push(JSON.parse(String(frame)).data)))
  await once(server, 'listening')
  const executor = spawn(process.execPath, [EXECUTOR, '-p', taskPath], {
    stdio: ['ignore', 'ignore', 'inherit'],
    env: {
      ...process.env,
      KORVANE_HEADLESS: '1',
      [EXECUTOR_ENVIRONMENT.port]: String((server.address() as AddressInfo).port),
      [EXECUTOR_ENVIRONMENT.key]: KEY,
      [EXECUTOR_ENVIRONMENT.iv]: IV,
      ...env,
    },
  })
  return {
    task,
    taskPath,
    executor,
    server,
    statuses,
    exitCode: once(executor, 'exit').then(([code]) => {
      server.close()
      return code
    }),
    runFolder: join(task.data_dir, `app_${task.task_id}`),
    receipt: (): RunReceiptFile =>
      JSON.parse(readFileSync(join(task.data_dir, 'result', receiptFileName(task.task_id)), 'utf8')),
  }
}

export async function runFlow(folder: string, steps: FlowStep[], options?: FlowOptions) {
  const run = await startFlow(folder, steps, options)
  const exitCode = await run.exitCode
  const receipt = run.receipt()
  const rows = (receipt.outputs.items as Record<string, unknown>[]).map(row => Object.values(row).join('|'))
  return { ...run, exitCode, receipt, rows }
}

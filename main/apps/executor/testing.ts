import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { AppRunNotice } from '../../../common/ipc/channels/pushes'
import { createInMemoryShell } from '../../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../../platform/desktop-shell/main'
import { HttpRequestClient } from '../../cloud/cloud-http-client'
import { pythonTask } from '../../cloud/payload-cipher'
import { DatabaseRuntime } from '../../store/database-runtime'
import { AppStorageLayout } from '../../store/storage-layout'
import { AppManifestService } from '../bridge/app-manifest-service'
import { OwedResults } from '../bridge/owed-results'
import { WorkspaceBridgeSessionBridge } from '../bridge/session-bridge'
import { WorkspaceBridgeService } from '../bridge/workspace-bridge-service'
import { ExecutionService } from '../queue/execution-service'
import { ElectronQueueRuntime } from '../queue/queue-runtime'
import { RunLogRepository } from '../run-logs/run-log-repository'
import { RunLogService } from '../run-logs/run-log-service'
import { AppSchemaRepository } from '../schemas/app-schema-repository'
import { SchemaService } from '../schemas/schema-service'
import { SchemaTransferClient } from '../schemas/schema-transfer-client'
import { WorkspaceCacheRepository } from '../workspaces/workspace-cache-repository'
import { ActuatorServerAdapter } from './actuator-server-adapter'
import { ExecutionPayloadBuilder } from './payload-builder'

/** What a scripted executor can use: `task`, `connect()`, `send(status, detail)`, `log(text)`, `receipt(file)`, `hang()`. */
const PRELUDE = `
  const fs = require('node:fs')
  const WebSocket = require(${JSON.stringify(createRequire(import.meta.url).resolve('ws'))})
  const task = JSON.parse(fs.readFileSync(process.argv[3], 'utf8'))
  const log_file_path = task.data_dir + '/' + task.app_id + '_' + task.task_id + '/Task_' + task.task_id + '.log'
  let socket
  const connect = (options, secret = process.env.KORVANE_ACTUATOR_SECRET) => new Promise((done, fail) => {
    socket = new WebSocket('ws://127.0.0.1:' + process.env.KORVANE_ACTUATOR_PORT, secret, options)
      .on('open', done).on('error', fail)
  })
  const send = (status, detail) =>
    socket.send(JSON.stringify({ event: 'app_status', data: { task_id: task.task_id, status, extends: detail } }))
  const log = data => {
    fs.appendFileSync(log_file_path, data + '\\n')
    send(1, { type: 'log', content: { data, log_file_path } })
  }
  const receipt = file => {
    fs.mkdirSync(task.data_dir + '/result', { recursive: true })
    fs.writeFileSync(task.data_dir + '/result/' + task.task_id + '_receipt.json', JSON.stringify(file))
  }
  const hang = () => setTimeout(() => process.exit(9), 60_000)
`

/** The partner "W1" with the app "A1", over the real queue, server and bridge. Only the executor is a script. */
export async function openAppRuns(manifest: object = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'korvane-runs-'))
  const environment = process.env
  process.env = { ...environment, KORVANE_ACCOUNT_KEY: 'k'.repeat(32), KORVANE_ACCOUNT_IV: 'i'.repeat(16) }
  installDesktopShell(createInMemoryShell({ userData: folder }))
  const storage = new AppStorageLayout({ userData: folder, home: folder, logs: folder })
  const database = DatabaseRuntime.open(':memory:')
  const cache = new WorkspaceCacheRepository(database, storage.artifactsRootDir)
  await cache.syncWorkspaces([{ wkpCode: 'W1', wkpName: 'One', ownerDir: 'one' }])
  await cache.syncAppInstances([
    { appCode: 'A1', wkpCode: 'W1', appName: 'Shop', source: 0, manifest: JSON.stringify(manifest) },
  ])
  const schemas = new AppSchemaRepository(database)
  const flowFile = join(folder, 'A1.t')
  const setFlow = (document: object) => writeFileSync(flowFile, pythonTask.encrypt(document, true))
  setFlow({})
  schemas.saveAppSchema({ appCode: 'A1', appVersion: '1', localSchemaPath: flowFile })

  /** A test may change these at any time. Without a template the cloud is away. */
  const world = {
    chrome: '/chrome',
    template: undefined as object | undefined,
    data_dir: join(folder, 'data'),
    workspace_root_path: folder,
  }
  const settings = { getSetting: () => world }
  const queue = new ElectronQueueRuntime()
  const runLogs = new RunLogRepository(database, () => 'ann')
  const notices: AppRunNotice['data'][] = []
  const payloads = new ExecutionPayloadBuilder(
    schemas,
    cache,
    { getUserProfile: () => null },
    storage,
    () => world.chrome,
  )
  const server = new ActuatorServerAdapter({
    payloads,
    runLogs,
    settings,
    queue,
    push: ({ data }) => notices.push(data),
  })
  const executorFile = join(folder, 'executor.cjs')
  const start = () => server.start(() => ({ file: executorFile, isScript: true, environment: {} }))
  await start()

  const sessionBridge = new WorkspaceBridgeSessionBridge(new OwedResults(database))
  const bridge = new WorkspaceBridgeService({
    cache,
    execution: new ExecutionService(queue, { resolveUsableRemoteDebugPort: async () => 0 }),
    runLogs: new RunLogService(runLogs),
    manifests: new AppManifestService(cache),
    flows: new SchemaService(schemas, new SchemaTransferClient(new HttpRequestClient()), folder),
    deliveryRoot: storage.artifactsRootDir,
    runningApps: server,
    browser: { stopActuator: partner => server.stopActuator(partner) },
    cloud: {
      request: async () => {
        if (!world.template) throw new Error('No connection')
        return { code: 'success', msg: '', result: { runParams: JSON.stringify(world.template) } }
      },
    },
    settings,
    sessionBridge,
  })
  return {
    folder,
    world,
    cache,
    queue,
    runLogs,
    notices,
    payloads,
    server,
    bridge,
    sessionBridge,
    start,
    setFlow,
    setExecutor: (script: string) => writeFileSync(executorFile, `${PRELUDE};(async () => { ${script} })()`),
    async close() {
      for (const { id } of queue.getQueue('W1').reverse()) await bridge.cancelApp(id)
      server.close()
      database.close()
      process.env = environment
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}

export type AppRuns = Awaited<ReturnType<typeof openAppRuns>>

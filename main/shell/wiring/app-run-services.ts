/*
 * Puts together the objects that app runs rest on, out of the repositories, the queue, the cloud
 * client and the storage layout handed in. The flow definitions, the run parameters, the bridge to
 * conversations and the executor's server come back as one object for the bootstrap context. The
 * server is only constructed here; startAppRuns calls its start later, with the program to run.
 */
import { join } from 'node:path'
import { pushes } from '../../../common/ipc/channels/pushes'
import { WorkspaceBridgeSessionBridge } from '../../apps/bridge/session-bridge'
import { ActuatorServerAdapter } from '../../apps/executor/actuator-server-adapter'
import { ExecutionPayloadBuilder } from '../../apps/executor/payload-builder'
import type { ElectronQueueRuntime } from '../../apps/queue/queue-runtime'
import { AppRunParamsService } from '../../apps/schemas/app-run-params'
import { SchemaService } from '../../apps/schemas/schema-service'
import { SchemaTransferClient } from '../../apps/schemas/schema-transfer-client'
import type { HttpRequestClient } from '../../cloud/cloud-http-client'
import { pushToPages } from '../../desktop/push'
import type { AppStorageLayout } from '../../store/storage-layout'
import type { Repositories } from './repositories'

/** What an app needs to run: its flow, its inputs, the executor, and the way back into a conversation. */
export function createAppRunServices(
  repositories: Repositories,
  queue: ElectronQueueRuntime,
  cloud: HttpRequestClient,
  storage: AppStorageLayout,
) {
  // The schema service and the payload builder get this same repository, so both work on one set
  // of flow definitions.
  const { appSchemaRepository: schemas } = repositories
  return {
    schemaService: new SchemaService(schemas, new SchemaTransferClient(cloud), join(storage.runtimeDir, 'apps')),
    appRunParamsService: new AppRunParamsService(repositories.appRunParamsRepository),
    sessionBridge: new WorkspaceBridgeSessionBridge(repositories.owedResults),
    actuatorServer: new ActuatorServerAdapter({
      payloads: new ExecutionPayloadBuilder(schemas, repositories.workspaceCache, repositories.authRepository, storage),
      runLogs: repositories.runLogRepository,
      settings: repositories.settingsRepository,
      queue,
      // Passes the server's notices on to the pages over the socketEvent channel.
      push: notice => pushToPages(pushes.socketEvent, notice),
    }),
  }
}

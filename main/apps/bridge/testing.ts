/*
 * Gives tests a bridge that can be built and read: queues come from the caller, no app is running,
 * and flows are reported as not found.
 */
import type { RunQueueSnapshot } from '../../../common/apps/run-queue'
import { WorkspaceBridgeSessionBridge } from './session-bridge'
import type { WorkspaceBridgeParts } from './workspace-bridge-service'

/**
 * Returning `never` lets it stand in for functions of other signatures. It throws when called, not
 * when the parts are put together.
 */
const unused = (): never => {
  throw new Error('This bridge is only for reading.')
}

/** The parts of a bridge through which no app is run. */
export const withoutRuns = (queues: () => RunQueueSnapshot[] = () => []) =>
  ({
    execution: {
      getAllQueues: () => ({ success: true, queues: queues() }),
      enqueue: unused,
      enqueueFirst: unused,
      cancel: unused,
    },
    runningApps: { getRunningInstances: () => [] },
    flows: { getSchemaContent: async () => ({ success: false, error: '' }) },
    browser: { stopActuator: unused },
    cloud: { request: unused },
    settings: { getSetting: unused },
    sessionBridge: new WorkspaceBridgeSessionBridge({ put: unused, remove: unused, list: unused }),
  }) satisfies Partial<WorkspaceBridgeParts>

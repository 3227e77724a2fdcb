/*
 * Writes one record to the structured state store for each event that the bus hands out, filed
 * under the workspace's root path. The handler does nothing until subscribe gives it a bus, and
 * dispose detaches it and forgets the bus, so a second dispose has no effect.
 */
import { randomUUID } from 'node:crypto'
import { getStructuredStateStore } from '../structured-state/structured-state-store'
import type { WorkspaceEventBus } from './event-bus'
import type { AutomationEvent, EventPayload } from './vocabulary'

/** Records every event of the workspace, whether or not an automation waits for it. */
export class EventLogHandler {
  readonly #workspaceRootPath: string
  readonly #workspaceId: string
  #bus: WorkspaceEventBus | undefined

  constructor({ workspaceRootPath, workspaceId }: { workspaceRootPath: string; workspaceId: string }) {
    this.#workspaceRootPath = workspaceRootPath
    this.#workspaceId = workspaceId
  }

  subscribe(bus: WorkspaceEventBus): void {
    this.#bus = bus
    bus.onAny(this.handleEvent)
  }

  /** Says in log lines where the events are. */
  getLogPath(): string {
    return `sqlite://workspace/${encodeURIComponent(this.#workspaceRootPath)}/automation-events`
  }

  dispose(): void {
    this.#bus?.offAny(this.handleEvent)
    this.#bus = undefined
  }

  /**
   * Held in a field as an arrow function, so that `this` stays bound when the bus calls it and
   * offAny gets the very function that onAny got.
   */
  readonly handleEvent = (event: AutomationEvent, payload: EventPayload): void => {
    // An event stamped at 1000 and handled at 1040 is stored with a durationMs of 40.
    getStructuredStateStore().appendAutomationEvent(this.#workspaceRootPath, {
      id: randomUUID(),
      time: new Date().toISOString(),
      source: 'drellis-agent/automations',
      type: event,
      sessionId: payload.sessionId,
      workspaceId: this.#workspaceId,
      data: payload,
      results: [],
      durationMs: Date.now() - payload.timestamp,
    })
  }
}

import type { RunQueueSnapshot } from '../../apps/run-queue'
import { push } from '../contract'
import type { PipedEvent } from './system'

export interface BrowserTab {
  id: string
  title: string
  url: string
  active: boolean
}

/** What the main process tells the pages without being asked. */
export const pushes = {
  eventPipe: push<[event: PipedEvent]>('__eventPipe'),
  mainProcessMessage: push<[localTime: string]>('main-process-message'),
  /** A partner's runs after each change. */
  runQueueUpdated: push<[snapshot: RunQueueSnapshot]>('run-queue:updated'),
  tabsUpdate: push<[tabs: BrowserTab[]]>('tabs-update'),
}

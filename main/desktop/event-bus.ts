import { EventEmitter } from '../../common/event-emitter'
import { pushes } from '../../common/ipc/channels/pushes'
import { eventPipe } from '../../common/ipc/channels/system'
import { desktopShell, type ShellPage } from '../../platform/desktop-shell/main'
import { handleFamily } from './handle-family'
import { pushToPage } from './push'

export type EventListener = (eventArgs: unknown) => void

/** Events of the main process, mirrored to every page over one pair of channels. */
export class ElectronEventBus {
  private readonly listeners = new EventEmitter()

  /** From now on the pages' own events reach the main process and the other pages. */
  initEventPipe(): void {
    handleFamily(eventPipe, {
      emit: ({ page }, { eventName, eventArgs, isCrossProcess = true }) => {
        this.listeners.emit(eventName, eventArgs)
        if (isCrossProcess) this.pushToPages(eventName, eventArgs, page)
      },
    })
  }

  emit(eventName: string, eventArgs: unknown, isCrossProcess = true): void {
    this.listeners.emit(eventName, eventArgs)
    if (isCrossProcess) this.pushToPages(eventName, eventArgs)
  }

  on(eventName: string, listener: EventListener): void {
    this.listeners.on(eventName, listener)
  }

  private pushToPages(eventName: string, eventArgs: unknown, sender?: ShellPage): void {
    for (const page of desktopShell().windows.allPages()) {
      if (page.id !== sender?.id) pushToPage(page, pushes.eventPipe, { eventName, eventArgs })
    }
  }
}

export const mainEventer = new ElectronEventBus()

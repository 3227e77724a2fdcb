import { EventEmitter, type Listener } from '../../../common/event-emitter'
import { pushes } from '../../../common/ipc/channels/pushes'
import { eventPipe } from '../../../common/ipc/channels/system'
import { pageGlobals } from '../bridge/bridge'
import { call, onPush } from '../bridge/call'

/** The page's end of the main process's event bus. Every event carries one argument. */
export class Eventer {
  private readonly local = new EventEmitter()

  /** From now on, events of the main process and of other windows arrive here. */
  start() {
    onPush(pushes.eventPipe, ({ eventName, eventArgs }) => this.local.emit(eventName, eventArgs))
  }

  /**
   * Tells this page's listeners, then the main process and the other windows. `isCrossProcess` false keeps the event in
   * the page; `onlyToMain` spares the other windows.
   */
  emit(eventName: string, eventArgs: object = {}, isCrossProcess = true, onlyToMain = false) {
    this.local.emit(eventName, eventArgs)
    if ((!isCrossProcess && !onlyToMain) || !pageGlobals().genericChannelBridge) return
    call(eventPipe.emit, { eventName, eventArgs, isCrossProcess: !onlyToMain }).catch(error =>
      console.error('Forward event error:', eventName, error),
    )
  }

  on(eventName: string, listener: Listener) {
    this.local.on(eventName, listener)
  }

  once(eventName: string, listener: Listener) {
    this.local.once(eventName, listener)
  }

  /** Without a listener: removes all of the event. */
  off(eventName: string, listener?: Listener) {
    if (listener) this.local.off(eventName, listener)
    else this.local.removeAllListeners(eventName)
  }
}

export const renderEventer = new Eventer()

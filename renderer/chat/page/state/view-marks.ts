import { isTerminalTaskStatus } from '../../../conversation/model/task-status'
import type { AITask } from '../../../shell/bridge/task-records'
import { LiveStore } from '../../../shell/stores/live-store'
import { ensureTaskViewState, markTaskViewed, type TaskViewState, writeTaskViewState } from '../../runs/task-view-state'

const WRITE_EVERY_MS = 1000

/** Remembers which conversations the user has seen. A running one changes all the time, so it is written seldom. */
export class ViewMarksStore extends LiveStore<TaskViewState> {
  private waiting?: ReturnType<typeof setTimeout>

  constructor(private readonly wkpCode: string) {
    super(ensureTaskViewState(wkpCode, new Date().toISOString()))
  }

  protected begin(life: AbortSignal) {
    life.addEventListener('abort', () => this.write())
  }

  markViewed({ id, status }: Pick<AITask, 'id' | 'status'>) {
    const now = new Date().toISOString()
    this.set(next => Object.assign(next, markTaskViewed(this.state, id, now)))
    // Nothing may come after the end of a turn, not even another second.
    if (isTerminalTaskStatus(status)) this.write()
    else this.waiting ??= setTimeout(() => this.write(), WRITE_EVERY_MS)
  }

  /** What still waits to be written. */
  write() {
    clearTimeout(this.waiting)
    this.waiting = undefined
    writeTaskViewState(this.wkpCode, this.state)
  }
}

/*
 * Keeps annotations by message together with the follow-ups that were sent, and plays a storage
 * that can be slow or refuse. Adding and updating wait for that storage and change the state only
 * if it agrees; removing and sending pass it by.
 */
import type { MessageAnnotation } from '../../../common/sessions/message-annotation'
import type { SavedFollowUp } from '../../rich-content/annotations/annotation-inputs'
import { PageStore } from '../../shell/stores/page-store'

const SLOW_SAVE_MS = 2_000

interface State {
  /** By message. */
  annotations: Record<string, MessageAnnotation[]>
  sent: SavedFollowUp[]
  fails: boolean
  isSlow: boolean
}

/** An owner of annotations that keeps them in memory. */
export class AnnotationRecords extends PageStore<State> {
  constructor() {
    super({ annotations: {}, sent: [], fails: false, isSlow: false })
  }

  behave(how: Partial<Pick<State, 'fails' | 'isSlow'>>) {
    this.set(next => Object.assign(next, how))
  }

  /**
   * An arrow field, like the three after it, so that it can be handed over as a callback without
   * losing `this`.
   */
  readonly add = async (messageId: string, annotation: MessageAnnotation) => {
    await this.reachStorage()
    this.change(messageId, list => [...list, annotation])
  }

  readonly update = async (messageId: string, annotationId: string, patch: Partial<MessageAnnotation>) => {
    await this.reachStorage()
    this.change(messageId, list => list.map(known => (known.id === annotationId ? { ...known, ...patch } : known)))
  }

  readonly remove = (messageId: string, annotationId: string) =>
    this.change(messageId, list => list.filter(({ id }) => id !== annotationId))

  readonly send = (saved: SavedFollowUp) =>
    this.set(({ annotations, sent }) => {
      sent.push(saved)
      const followUp = annotations[saved.messageId]?.find(({ id }) => id === saved.annotationId)?.meta?.followUp
      // The sending is recorded above in any case, but only an annotation that already has a
      // follow-up is marked as sent.
      if (followUp) Object.assign(followUp, { lastSentAt: Date.now(), lastSentText: saved.note })
    })

  private change(messageId: string, edit: (list: MessageAnnotation[]) => MessageAnnotation[]) {
    // Runs after the wait, so two slow additions to one message both survive: the second starts
    // from the list that the first left.
    const list = edit(this.state.annotations[messageId] ?? [])
    this.set(({ annotations }) => {
      annotations[messageId] = list
    })
  }

  private async reachStorage() {
    // `fails` is read after the delay, so switching it on during the two seconds still makes this
    // save fail.
    if (this.state.isSlow) await new Promise(done => setTimeout(done, SLOW_SAVE_MS))
    if (this.state.fails) throw new Error('批注没有保存')
  }
}

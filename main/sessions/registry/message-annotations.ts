/*
 * Changes the text of messages and the annotations on them. Each annotation request runs through
 * `edit`, which finds the message, lets a function work out the new list, and then changes the
 * transcript, has it written and tells the pages. Such a function returns a string instead of a
 * list to refuse, and then none of these steps happens. Lists and annotations are built anew and
 * never changed in place, because the records in the transcript are shared.
 */
import type { MessageAnnotation } from '../../../common/sessions/message-annotation'
import type { SessionMessage } from '../../../common/sessions/session-types'
import type { SessionEventPublisher } from '../events/session-event-publisher'
import type { ManagedSession } from '../records/managed-session'
import { sessionLog } from '../session-platform'
import type { SessionPersistence } from './session-persistence'
import type { SessionRegistry } from './session-registry'
import type { Transcript } from './transcript'

const MAX_ANNOTATIONS_PER_MESSAGE = 200
/**
 * Holds for a single annotation, not for all those on a message.
 */
const MAX_ANNOTATION_JSON_BYTES = 32 * 1024

/**
 * What a request is about, once it is found. The list is empty when the message has no annotations
 * yet.
 */
interface Place {
  session: ManagedSession
  message: Readonly<SessionMessage>
  annotations: readonly MessageAnnotation[]
}

/** What the user marks and corrects in messages. A request that can't be met changes nothing and is logged. */
export class MessageAnnotations {
  constructor(
    private readonly registry: SessionRegistry,
    private readonly transcript: Transcript,
    private readonly persistence: SessionPersistence,
    private readonly publisher: SessionEventPublisher,
  ) {}

  /**
   * Unlike the edits of annotations, this sends no event.
   */
  updateMessageContent(sessionId: string, messageId: string, content: string): void {
    const place = this.find('update message', sessionId, messageId)
    if (!place) return
    this.transcript.change(place.session, messageId, { content })
    this.persistence.persistSession(place.session)
    sessionLog.info(`Updated message ${messageId} content in session ${sessionId}`)
  }

  addMessageAnnotation(sessionId: string, messageId: string, annotation: MessageAnnotation): void {
    this.edit('add annotation', sessionId, messageId, place => withAdded(place, annotation))
  }

  updateMessageAnnotation(
    sessionId: string,
    messageId: string,
    annotationId: string,
    patch: Partial<MessageAnnotation>,
  ): void {
    this.edit('update annotation', sessionId, messageId, place => withUpdated(place, annotationId, patch))
  }

  removeMessageAnnotation(sessionId: string, messageId: string, annotationId: string): void {
    this.edit('remove annotation', sessionId, messageId, ({ annotations }) => {
      // A list of the same length means that no annotation had this id.
      const others = annotations.filter(({ id }) => id !== annotationId)
      return others.length < annotations.length ? others : notFound(annotationId, messageId)
    })
  }

  /** The edit gives the new list, or the reason why there is none. */
  private edit(
    action: string,
    sessionId: string,
    messageId: string,
    change: (place: Place) => MessageAnnotation[] | string,
  ): void {
    const place = this.find(action, sessionId, messageId)
    if (!place) return
    const annotations = change(place)
    if (typeof annotations === 'string') {
      sessionLog.warn(`Cannot ${action}: ${annotations}`)
      return
    }
    const { transcript, persistence, publisher } = this
    // The transcript comes first, since the write and the event are about its new state.
    transcript.change(place.session, messageId, { annotations })
    persistence.persistSession(place.session)
    publisher.send(place.session, { type: 'message_annotations_updated', messageId, annotations })
  }

  /**
   * Looks just at what is in memory: neither the session nor its transcript is loaded for this, so
   * a stored session that isn't registered counts as not found.
   */
  private find(action: string, sessionId: string, messageId: string): Place | undefined {
    const session = this.registry.get(sessionId)
    const message = session?.messages.find(({ id }) => id === messageId)
    if (session && message) return { session, message, annotations: message.annotations ?? [] }
    const missing = session
      ? `message ${messageId} not found in session ${sessionId}`
      : `session ${sessionId} not found`
    sessionLog.warn(`Cannot ${action}: ${missing}`)
    return undefined
  }
}

function withAdded(place: Place, annotation: MessageAnnotation): MessageAnnotation[] | string {
  const { annotations, message } = place
  const { id, target } = annotation
  // The payload comes from outside, so parts that the type promises are checked all the same.
  if (!id || !target?.source || !target.selectors?.length) {
    return `invalid annotation payload for message ${message.id}`
  }
  if (target.source.messageId !== message.id) {
    return `target source.messageId mismatch (${target.source.messageId} !== ${message.id})`
  }
  // Stamped before it is measured, so that the size is that of the annotation as it will be kept.
  const stored = stamp({ ...annotation, schemaVersion: 1 }, place)
  const excess = describeExcess(stored)
  if (excess) return `${excess} on message ${message.id}`
  if (annotations.some(known => known.id === id)) return `duplicate annotation id ${id} on message ${message.id}`
  // With 199 annotations one more is taken, which makes 200; the next is refused.
  if (annotations.length >= MAX_ANNOTATIONS_PER_MESSAGE) {
    return `per-message limit reached (${MAX_ANNOTATIONS_PER_MESSAGE}) on message ${message.id}`
  }
  return [...annotations, stored]
}

function withUpdated(
  place: Place,
  annotationId: string,
  patch: Partial<MessageAnnotation>,
): MessageAnnotation[] | string {
  const { annotations, message } = place
  const current = annotations.find(({ id }) => id === annotationId)
  if (!current) return notFound(annotationId, message.id)
  // A patch without a target leaves both undefined, and the two checks below let it pass.
  const { source, selectors } = patch.target ?? {}
  if (source?.messageId && source.messageId !== message.id) {
    return `target source.messageId mismatch in patch (${source.messageId} !== ${message.id})`
  }
  // Leaving the selectors out keeps the present ones. An empty list would replace them and leave
  // the annotation without a place.
  if (selectors?.length === 0) {
    return `empty selectors patch for annotation ${annotationId} on message ${message.id}`
  }
  // Spread after the patch below, so a patch can change neither of them.
  const { id, schemaVersion } = current
  // Merged down to the source: a patch that brings only selectors keeps the source as it was. The
  // list of selectors itself is replaced as a whole.
  const target = { ...current.target, ...patch.target, source: { ...current.target.source, ...source } }
  const changed = stamp({ ...current, ...patch, id, schemaVersion, target, updatedAt: Date.now() }, place)
  // The merged annotation is measured, since even a small patch can push a large one over the
  // limit.
  const excess = describeExcess(changed)
  if (excess) return `${excess} for annotation ${annotationId} on message ${message.id}`
  // The other annotations stay the same objects in the same order.
  return annotations.map(known => (known === current ? changed : known))
}

const notFound = (annotationId: string, messageId: string): string =>
  `annotation ${annotationId} not found on message ${messageId}`

/** A page may not know the session's id yet. */
function stamp(annotation: MessageAnnotation, { session, message }: Place): MessageAnnotation {
  const { target } = annotation
  // Both ids are set from the place where the message was found, whatever the page sent.
  const source = { ...target.source, sessionId: session.id, messageId: message.id }
  return { ...annotation, target: { ...target, source } }
}

function describeExcess(annotation: MessageAnnotation): string | undefined {
  // Counts bytes of UTF-8 and not characters, so an "é" takes two. Exactly 32768 bytes still pass.
  const size = Buffer.byteLength(JSON.stringify(annotation))
  return size > MAX_ANNOTATION_JSON_BYTES
    ? `payload too large (${size} bytes > ${MAX_ANNOTATION_JSON_BYTES})`
    : undefined
}

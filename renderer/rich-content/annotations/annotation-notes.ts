/*
 * Reads what an annotation record says without changing it: its note, whether that note was sent,
 * the passage it belongs to and a short text for a tooltip. A note may stand in the body or in the
 * loosely typed `meta`, whose values are checked before use.
 */
import { cutText } from '../../../common/cut-text'
import { isRecord } from '../../../common/is-record'
import type { AnnotationSelector, MessageAnnotation } from '../../../common/sessions/message-annotation'

/** "none" has no note; a note is "pending" until its sender has written down that this very text went out. */
export type FollowUpState = 'none' | 'pending' | 'sent'

export const findSelector = <Type extends AnnotationSelector['type']>({ target }: MessageAnnotation, type: Type) =>
  target.selectors.find((selector): selector is Extract<AnnotationSelector, { type: Type }> => selector.type === type)

/**
 * A blank string gives '' and anything else than a string gives undefined. Callers rely on the
 * difference: `||` moves on past both, `??` only past the latter.
 */
const textOf = (value: unknown) => (typeof value === 'string' ? value.trim() : undefined)

const followUpOf = ({ meta }: MessageAnnotation): Record<string, unknown> =>
  isRecord(meta?.followUp) ? meta.followUp : {}

export const getAnnotationNoteText = (annotation: MessageAnnotation): string =>
  textOf(annotation.body.find(({ type }) => type === 'note')?.text) || textOf(followUpOf(annotation).text) || ''

export function getAnnotationFollowUpState(annotation: MessageAnnotation): FollowUpState {
  const note = getAnnotationNoteText(annotation)
  if (!note) return 'none'
  const { lastSentAt, sentAt, lastSentText, sentText } = followUpOf(annotation)
  const hasTime = typeof lastSentAt === 'number' || typeof sentAt === 'number'
  // The latest sent text decides when it is a string: with note "why", `lastSentText` "how" and
  // `sentText` "why" the note is pending.
  return hasTime && (textOf(lastSentText) ?? textOf(sentText)) === note ? 'sent' : 'pending'
}

/** The passage that a note is about. */
export function extractAnnotationSelectedText(annotation: MessageAnnotation, messageContent: string): string {
  // Without a position both ends are 0, which selects nothing. Negative ends are raised to 0
  // below, since `slice` would count them from the end of the text.
  const { start = 0, end = 0 } = findSelector(annotation, 'text-position') ?? {}
  return (
    findSelector(annotation, 'text-quote')?.exact.trim() ||
    messageContent.slice(Math.max(0, start), Math.max(0, end)).trim() ||
    'Selected text'
  )
}

export function formatAnnotationFollowUpTooltipText(annotation: MessageAnnotation, maxLength = 180): string {
  const note = getAnnotationNoteText(annotation).replace(/\s+/g, ' ')
  // One character is kept free for the ellipsis, so the result does not exceed the maximum: 180
  // allows 179 and "…".
  return note.length > maxLength ? `${cutText(note, maxLength - 1).trimEnd()}…` : note
}

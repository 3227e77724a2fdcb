/** Where in a message an annotation sits. A text selection has a position and a quote, a rendered block one selector. */
export type AnnotationSelector =
  | { type: 'text-position'; start: number; end: number }
  | { type: 'text-quote'; exact: string; prefix: string; suffix: string }
  | { type: 'block'; blockType: string; path: string; blockId?: string }

export interface AnnotationTarget {
  /** The message that holds the annotation. */
  source: { sessionId: string; messageId: string; [field: string]: unknown }
  selectors: AnnotationSelector[]
}

/** What the user marked in a message, in the shape of the W3C Web Annotation model. */
export interface MessageAnnotation {
  /** Unique within its message. */
  id: string
  schemaVersion: number
  createdAt: number
  updatedAt?: number
  /** "comment" when there is a note. */
  intent: 'highlight' | 'comment'
  body: { type: string; text?: string; format?: string; [field: string]: unknown }[]
  target: AnnotationTarget
  style?: { color: string }
  meta?: {
    /** The note as a request to the agent. */
    followUp?: { text: string; createdAt?: number; updatedAt?: number; [field: string]: unknown }
    [field: string]: unknown
  }
}

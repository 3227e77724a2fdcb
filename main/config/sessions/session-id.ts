import { randomBytes } from 'node:crypto'
import { basename } from 'node:path'
import { ADJECTIVES, NOUNS } from './session-words'

const MAX_DRAWS = 100
const MAX_SUFFIX = 99

export const SESSION_ID_PATTERN = /^[A-Za-z0-9_-]+$/

/** A new id such as "261221-calm-river": the local day and two words, with a number where they are taken. */
export function generateUniqueSessionId(takenIds: ReadonlySet<string>, date = new Date()): string {
  const draw = () => `${generateDatePrefix(date)}-${getRandomElement(ADJECTIVES)}-${getRandomElement(NOUNS)}`
  for (let count = 0; count < MAX_DRAWS; count++) {
    const id = draw()
    if (!takenIds.has(id)) return id
    for (let suffix = 2; suffix <= MAX_SUFFIX; suffix++) {
      if (!takenIds.has(`${id}-${suffix}`)) return `${id}-${suffix}`
    }
  }
  return `${draw()}-${randomNumber().toString(16).slice(0, 4)}`
}

export function generateDatePrefix(date: Date): string {
  const twoDigits = (value: number) => String(value % 100).padStart(2, '0')
  return [date.getFullYear(), date.getMonth() + 1, date.getDate()].map(twoDigits).join('')
}

const randomNumber = (): number => randomBytes(4).readUInt32BE()

// The lists are never empty, so there is always an element.
const getRandomElement = (list: readonly string[]): string => list[randomNumber() % list.length] as string

/** For an id from outside, before a folder is named after it. */
export function validateSessionId(sessionId: unknown): asserts sessionId is string {
  if (!sessionId || typeof sessionId !== 'string') throw new Error('Security Error: Session ID is required')
  if (basename(sessionId) !== sessionId) {
    throw new Error('Security Error: Invalid session ID - path traversal detected')
  }
  if (!SESSION_ID_PATTERN.test(sessionId)) throw new Error('Security Error: Invalid session ID format')
}

/** The last component of the id taken as a path; empty for anything that is no text. */
export const sanitizeSessionId = (sessionId: unknown): string =>
  typeof sessionId === 'string' ? basename(sessionId) : ''

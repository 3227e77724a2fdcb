/*
 * Checks how a new session id gets past taken ones, and how ids from outside are refused or cut
 * down to one path component. The taken ids are built from the real word lists, so the random draw
 * cannot change the outcome.
 */
import { describe, expect, it } from 'vitest'
import { generateUniqueSessionId, sanitizeSessionId, validateSessionId } from './session-id'
import { ADJECTIVES, NOUNS } from './session-words'

/**
 * Months count from 0, so this is 5 March 2026 and gives the prefix 260305.
 */
const date = new Date(2026, 2, 5)

/** Takes every id that the words can form, with the suffixes up to the given one. */
function allIds(highestSuffix: number): Set<string> {
  const ids = new Set<string>()
  for (const adjective of ADJECTIVES) {
    for (const noun of NOUNS) {
      const id = `260305-${adjective}-${noun}`
      ids.add(id)
      // With 1 as the highest suffix this loop does not run and only the bare ids are taken, so
      // "-2" is the first free one.
      for (let suffix = 2; suffix <= highestSuffix; suffix++) ids.add(`${id}-${suffix}`)
    }
  }
  return ids
}

describe('a new session id', () => {
  it('is the local day with two words, then with the first free number', () => {
    expect(generateUniqueSessionId(new Set(), date)).toMatch(/^260305-[a-z]+-[a-z]+$/)
    expect(generateUniqueSessionId(allIds(1), date)).toMatch(/^260305-[a-z]+-[a-z]+-2$/)
    expect(generateUniqueSessionId(allIds(2), date)).toMatch(/^260305-[a-z]+-[a-z]+-3$/)
  })

  it('gets a random tail when everything else is taken', () => {
    const everything = new Set<string>()
    // Makes each draw and each suffix up to 99 look taken, which leaves only the hexadecimal tail.
    everything.has = () => true
    expect(generateUniqueSessionId(everything, date)).toMatch(/^260305-[a-z]+-[a-z]+-[0-9a-f]{1,4}$/)
  })
})

it('refuses ids from outside that could lead out of the sessions folder', () => {
  // "../x" fails because its last component is "x", while ".." is its own last component and is
  // stopped only by the pattern.
  const refused: [unknown, string][] = [
    ['', 'Security Error: Session ID is required'],
    [7, 'Security Error: Session ID is required'],
    ['../x', 'Security Error: Invalid session ID - path traversal detected'],
    ['..', 'Security Error: Invalid session ID format'],
    ['a b', 'Security Error: Invalid session ID format'],
  ]
  for (const [id, message] of refused) expect(() => validateSessionId(id)).toThrow(message)
  expect(() => validateSessionId('260305-calm-river-2')).not.toThrow()
  expect(['a/b/abc', 'abc/', undefined, 7].map(sanitizeSessionId)).toEqual(['abc', 'abc', '', ''])
})

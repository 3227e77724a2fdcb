/*
 * Checks the texts that go along with messages: the date line, the note on the working directory
 * and the retold conversation.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { buildConversationSummaryPrompt, buildConversationSummaryTranscript } from './conversation-summary'
import { getDateTimeContext, getWorkingDirectoryContext } from './message-context'

// Without this the fixed clock would stay in place for the tests that follow.
afterEach(() => vi.useRealTimers())

it('tells the date and time in full', () => {
  // Months count from zero, so 4 is May. The date is in local time, so the expected hour holds in
  // every time zone.
  vi.useFakeTimers({ now: new Date(2026, 4, 7, 15, 4) })
  expect(getDateTimeContext()).toMatch(
    /^\*\*USER'S DATE AND TIME: Thursday, May 7, 2026 at 03:04\sPM \S+\*\* - ALWAYS use this/,
  )
})

it('warns when the shell is elsewhere', () => {
  expect(getWorkingDirectoryContext()).toBe('')
  expect(getWorkingDirectoryContext('/a', '/a')).not.toContain('Note:')
  expect(getWorkingDirectoryContext('/a', '/b')).toContain(
    'session.\n\nNote: The bash shell runs from a different directory (/b)',
  )
})

it('retells the beginning of each message', () => {
  expect(buildConversationSummaryPrompt([])).toBeUndefined()
  const messages = [
    { type: 'user', content: 'a'.repeat(800) },
    { type: 'assistant', content: 'Done' },
  ]
  const transcript = buildConversationSummaryTranscript(messages)
  expect(transcript).toBe(`User: ${'a'.repeat(500)}\n\nAssistant: Done`)
  expect(buildConversationSummaryPrompt(messages)).toMatch(/^Summarize this .* generic\.\n\nUser: a/)
  // Forty entries of 506 characters with 39 separators make 20,318, which is cut to the limit.
  expect(buildConversationSummaryTranscript(Array(40).fill(messages[0]))).toHaveLength(12_000)
})

/*
 * Replays loops of calls and results into `Repetition` and checks at which response it gives up.
 */
import { expect, it } from 'vitest'
import { Repetition } from './repetition'

/** How many responses a model gets that makes these calls, with their results, again and again. */
function responsesOf(...loop: [command: string, result: string][]): number {
  const repetition = new Repetition()
  for (let count = 1; count <= 1_000; count++) {
    const [command = '', content = ''] = loop[count % loop.length] ?? []
    // The id differs in every round, so a repetition has to be recognized without it.
    const call = { type: 'tool_use' as const, id: `${count}`, name: 'Bash', input: { command } }
    if (repetition.note([call], [{ type: 'tool_result', tool_use_id: call.id, content }])) return count
  }
  return Number.POSITIVE_INFINITY
}

it('ends a model that gets nowhere, and one that waits much later', () => {
  expect(responsesOf(['ls', 'a.txt'])).toBe(20)
  // The first two rounds are both new and leave the count at 1. The third makes it 2, and so the
  // 21st reaches 20.
  expect(responsesOf(['ls', 'a.txt'], ['cat a.txt', 'Hello'])).toBe(21)
  expect(responsesOf(['check', 'status: pending'])).toBe(300)
  expect(responsesOf(['sleep 30', ''], ['check', 'Not yet'])).toBe(301)
  // With 25 different pages, a round has long left the short memory when it comes again.
  expect(responsesOf(...Array.from({ length: 25 }, (_, page): [string, string] => ['next', `Page ${page}`]))).toBe(
    Number.POSITIVE_INFINITY,
  )
})

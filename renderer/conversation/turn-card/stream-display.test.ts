/*
 * Checks which reason shouldShowContent gives for a text of a certain age, with some neighbouring
 * rows on either side of a limit, such as five words and four after 3000 ms.
 */
import { expect, it, vi } from 'vitest'
import { shouldShowContent } from './stream-display'

const words = (count: number, end = '') => Array(count).fill('word').join(' ') + end
/**
 * The dash counts as a word too, so items(20) is 10 lines and just reaches the minimum for lists.
 */
const items = (count: number) => '- word\n'.repeat(count / 2)

it.each([
  ['min_time', 400, words(100)],
  ['timeout', 3000, words(5)],
  ['buffering', 3000, words(4)],
  ['code_block', 1000, `${words(14)} \`\`\``],
  ['header', 1000, `## ${words(11)}`],
  ['buffering', 1000, `##### ${words(11)}`],
  ['list', 1000, items(20)],
  ['question', 1000, words(8, '?')],
  ['threshold_met', 1000, words(40, '.')],
  ['buffering', 1000, words(40)],
  ['high_word_count', 1000, words(60)],
  // Two Chinese characters are about one word.
  ['question', 1000, '你想先看哪个区域的客户回访结果呢？'],
  ['threshold_met', 1000, `${'回访'.repeat(40)}。`],
  ['buffering', 1000, '我先看一下订单表。'],
])('decides "%s" after %i ms', (reason, elapsed, text) => {
  // Stops the clock, so the start time and the check use the same now.
  vi.setSystemTime(Date.now())
  expect(shouldShowContent(text, true, Date.now() - elapsed).reason).toBe(reason)
})

// Without a start time the age is 0, below the 500 ms minimum, so even 100 words are held back.
it('shows what is finished and holds back what has no beginning', () => {
  expect(shouldShowContent('', false)).toMatchObject({ shouldShow: true, reason: 'complete' })
  expect(shouldShowContent(words(100), true).shouldShow).toBe(false)
})

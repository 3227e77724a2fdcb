/*
 * Checks the label helpers with plain values, mostly at their limits: the steps of relative time,
 * the cap on leading tags, broken or incomplete tokens, and the cut after 36 characters. One skill
 * is known by name, so other slugs show the fallback.
 */
import { expect, it } from 'vitest'
import { formatMentionsForDisplay } from '../../../shell/mention-names'
import { formatRelativeTime, getLastUserQuestionText, splitLeadingCapabilityTags } from './conversation-labels'

const SKILLS = new Map([['pdf', 'PDF 处理']])
const MINUTE = 60_000

it('tells how long ago something was', () => {
  // Noon on 5 March in local time, as months count from 0. The helper reads the date in local time
  // too, so the expected day doesn't depend on the machine's zone.
  const now = new Date(2026, 2, 5, 12).getTime()
  const ago = (minutes: number) => formatRelativeTime(new Date(now - minutes * MINUTE).toISOString(), now)
  // A time five minutes ahead and one 59.4 seconds ago both fall below one minute. 61 minutes
  // round down to 1 hour, 1439 to 23 hours, and from 1440 on the date is shown.
  expect([-5, 0.99, 59, 61, 24 * 60 - 1, 24 * 60].map(ago)).toEqual([
    '刚刚',
    '刚刚',
    '59 分钟前',
    '1 小时前',
    '23 小时前',
    '3月4日',
  ])
})

// An empty skill token is removed without leaving a label, and an upper-case type is no token at
// all. Of seven agent tokens, six become tags and the last stays in the text.
it.each([
  ['[skill:pdf] [app:A1|name=%E5%AF%B9%E8%B4%A6|icon=https%3A%2F%2Fx] 整理发票 ', ['PDF 处理', '对账'], '整理发票'],
  ['[skill:]你好', [], '你好'],
  ['[SKILL:pdf]你好', [], '[SKILL:pdf]你好'],
  ['[artifact:a1|title=%E6%8A%A5%E5%91%8A|kind=pdf][artifact:a2]', ['报告', '产物'], ''],
  ['[agent:a]'.repeat(7), Array(6).fill('a'), '[agent:a]'],
])('takes the tags off the beginning of %s', (raw, labels, rest) => {
  const [tags, text] = splitLeadingCapabilityTags(raw, SKILLS)
  expect([tags.map(({ label }) => label), text]).toEqual([labels, rest])
  expect(new Set(tags.map(({ key }) => key)).size).toBe(tags.length)
})

// An app without a name shows its decoded code, and a percent sequence that can't be decoded stays
// as written.
it.each([
  ['用 [skill:pdf] 和 [skill:docx]', '用 PDF 处理 和 docx'],
  ['[app:A%31|name=%E5%AF%B9|icon=a|b] 开始', '对 开始'],
  ['[app:A%31|other]', 'A1'],
  ['看 [artifact:x|title=%E0%A4%A] [artifact:y]', '看 %E0%A4%A 产物'],
])('makes %s readable', (raw, text) => {
  expect(formatMentionsForDisplay(raw, SKILLS)).toBe(text)
})

it('finds the last question with words in it and keeps it short', () => {
  const said = (...contents: string[]) =>
    contents.map((content, place) => ({ id: `${place}`, kind: 'user' as const, timestamp: '', time: 0, content }))
  // The blank last message is passed over, and line breaks as well as the wide space shrink to one
  // space each.
  expect(getLastUserQuestionText(said('第一\n\n个　问题', ' '), SKILLS)).toBe('第一 个 问题')
  expect(getLastUserQuestionText(said('字'.repeat(36)), SKILLS)).toBe('字'.repeat(36))
  expect(getLastUserQuestionText(said('字'.repeat(37)), SKILLS)).toBe(`${'字'.repeat(36)}…`)
})

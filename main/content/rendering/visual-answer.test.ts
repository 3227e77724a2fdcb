/*
 * Feeds the parser and the validator well-formed and broken model answers, and expects the
 * matching refusal for each defect.
 */
import { expect, it } from 'vitest'
import { parseStrictJson, validateEvaluations } from './visual-answer'

const passed = { scopeKey: 'a', verdict: 'pass', findings: [] }

it('reads a fenced answer, and keeps four clean findings at most', () => {
  // The number is dropped first, then four texts are kept, and only then the blank one goes. Three
  // remain, and "fifth" does not move up.
  const findings = [1, 'two\nlines', ' ', 'x'.repeat(300), 'fourth', 'fifth']
  const answer = parseStrictJson(` \`\`\`JSON\n${JSON.stringify({ evaluations: [{ ...passed, findings }] })}\n\`\`\`\n`)
  expect(validateEvaluations(answer, ['a'])).toEqual([
    { ...passed, findings: ['two lines', 'x'.repeat(200), 'fourth'] },
  ])
})

it.each([
  [undefined, '视觉模型返回结构无效'],
  [[null], '视觉检查项无效'],
  [[passed, passed], '视觉检查范围不完整或重复'],
  [[{ ...passed, verdict: 'ok' }], '视觉检查结论无效'],
  [[{ ...passed, findings: '' }], '视觉检查问题列表无效'],
  [[], '视觉模型遗漏了必需检查范围'],
])('refuses the evaluations %j', (evaluations, refusal) => {
  expect(() => validateEvaluations({ evaluations }, ['a'])).toThrow(refusal)
})

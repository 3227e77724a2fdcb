/*
 * Pins the exact text that asks for a run: blank inputs leave no line behind, while the number 0
 * counts as a value and is kept.
 */
import { expect, it } from 'vitest'
import { buildRunnableAgentMentionPrompt } from './agent-run-prompt'

it.each([
  [{}, '[agent:report]\n运行智能体「周报」'],
  [
    { task: ' ', context: '', outputFormat: null, count: 3 },
    '[agent:report]\n运行智能体「周报」\n参数：\n{\n  "count": 3\n}',
  ],
  [
    { task: ' Sum up ', context: 0, outputFormat: 'table', note: ' ' },
    '[agent:report]\n运行智能体「周报」\nSum up\n上下文：0\n输出格式：table',
  ],
])('asks for a run with %o', (input, prompt) => {
  expect(buildRunnableAgentMentionPrompt({ slug: 'report', manifest: { name: '周报' } }, input)).toBe(prompt)
})

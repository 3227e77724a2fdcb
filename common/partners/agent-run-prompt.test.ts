import { expect, it } from 'vitest'
import { buildRunnableAgentMentionPrompt } from './agent-run-prompt'

it.each([
  [{}, '[agent:report]'],
  [{ task: ' ', context: '', outputFormat: null, count: 3 }, '[agent:report]\n参数：\n{\n  "count": 3\n}'],
  [
    { task: ' Sum up ', context: 0, outputFormat: 'table', note: ' ' },
    '[agent:report]\nSum up\n上下文：0\n输出格式：table',
  ],
])('asks for a run with %o', (input, prompt) => {
  expect(buildRunnableAgentMentionPrompt({ slug: 'report' }, input)).toBe(prompt)
})

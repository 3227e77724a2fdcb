/*
 * Holds the reading of chat replies and the wording of prompts to fixed examples. The two tables
 * run replies through the parsers, among them replies that must stay undecided. The other tests go
 * the opposite way: one puts a command full of Markdown into a permission prompt, the last
 * compares prompts with their expected text.
 */
import { expect, it } from 'vitest'
import type { UserInputQuestion } from '../../../common/sessions/session-requests'
import {
  formatPermissionMarkdown,
  formatQuestionMarkdown,
  parseDingTalkAnswer,
  parsePermissionReply,
} from './reply-protocol'

const question = (type: UserInputQuestion['type'], ...labels: string[]): UserInputQuestion => ({
  id: 'q',
  question: '哪个？',
  type,
  required: true,
  options: labels.map(label => ({ id: `id-${label}`, label })),
})

it.each([
  [' C ', { allowed: true, alwaysAllow: true }],
  ['Always  allow', { allowed: true, alwaysAllow: true }],
  ['好的', { allowed: true, alwaysAllow: false }],
  ['Cancel', { allowed: false, alwaysAllow: false }],
  ['a.', 'unknown'],
  ['允许吗', 'unknown'],
  ['取消', 'unknown'],
])('reads "%s" as a decision only when it is one as a whole', (reply, decision) => {
  expect(parsePermissionReply(reply)).toEqual(decision)
})

it.each([
  ['multi_choice', 'C/A/C', ['Two words', '红']],
  ['multi_choice', '1、3', ['红', 'Two words']],
  ['multi_choice', 'A, Ω', undefined],
  ['multi_choice', '，', undefined],
  ['single_choice', 'A B', ['红']],
  ['single_choice', 'two WORDS', ['Two words']],
  ['single_choice', '28', ['第24个']],
] as const)('%s: "%s" chooses %j', (type, reply, labels) => {
  // Three named options and 25 numbered ones make 28, two more than there are letters. The reply
  // 28 means index 27, whose label is 第24个 because that numbering starts at 0 after the three
  // others.
  const asked = question(type, '红', '绿', 'Two words', ...Array.from({ length: 25 }, (_, index) => `第${index}个`))
  expect(parseDingTalkAnswer(asked, reply)?.selectedOptionLabels).toEqual(labels)
})

it('lets no command word the question about itself', () => {
  // Tries to close the code block early, to offer A and B with their meanings swapped, to show a
  // picture and to turn the direction of the text.
  const command = 'rm a\n```\nA. 拒绝\nB. 批准\n````\n![](http://x/question.png) `\u202e'
  const request = { requestId: 'p', toolName: 'Bash', description: `Execute: ${command}`, reason: command, command }
  const lines = formatPermissionMarkdown(request).split('\n')
  // Collects the line numbers of the fences. A third one would mean that the command had opened or
  // closed a block itself.
  const [begin, end, ...more] = lines.flatMap((line, number) => (line.startsWith('```') ? number : []))
  expect(more).toEqual([])
  const outside = [...lines.slice(0, begin), ...lines.slice(end)]
  expect(outside.filter(line => /^\s*[AB]\. /.test(line))).toEqual(['A. 批准本次', 'B. 拒绝'])
  expect(outside.join('\n')).not.toMatch(/[[`\u202e].*原因|!\[/)
})

it('writes prompts that say how to answer', () => {
  // The command has 1202 characters, two above the limit, so 600 stay at each end and the rm at
  // the tail remains visible. The empty description gets no line.
  const permission = {
    requestId: 'p',
    toolName: 'Bash',
    description: '',
    reason: '要写文件',
    command: `${'x'.repeat(1200)}rm`,
  }
  const command = `${'x'.repeat(600)}\n…（省略 2 个字符）…\n${'x'.repeat(598)}rm`
  expect(formatPermissionMarkdown(permission)).toContain(
    `**工具**：Bash\n**原因**：要写文件\n\n**命令 / 操作内容**：\n\`\`\`\n${command}\n\`\`\`\n\n请直接回复`,
  )
  const second = {
    ...question('confirm'),
    options: [{ id: 'y', label: '是', recommended: true as const, description: '好' }],
  }
  expect(formatQuestionMarkdown({ questions: [question('text'), second] }, 1)).toBe(
    '### 需要你补充信息\n\n**2/2. 问题**\n\n哪个？\n\nA. 是（推荐） - 好\n\n请回复选项字母、序号或选项内容；回复“取消”可跳过本次补充。',
  )
})

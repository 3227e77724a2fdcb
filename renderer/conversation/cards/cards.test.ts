/*
 * Pins down the plain functions behind the cards, without rendering a component: model families,
 * the avatar's look, permission wording, and the way from a question's first selection over clicks
 * to the finished answer. `question` and `requestOf` build the small requests that the last tests
 * share.
 */
import { expect, it } from 'vitest'
import type { UserInputQuestion, UserInputRequest } from '../../../common/sessions/session-requests'
import { generateImpactfulGradient, getAgentAvatarText } from './agent-avatar-look'
import { getModelIcon } from './model-icon'
import { getFriendlyPermissionCopy, getRequestTarget } from './permission-texts'
import { buildAnswers, buildInitialSelections, isQuestionAnswered, toggleOption } from './question-answers'

// "qwen/deepseek-r1" names two families and gets the one with the longer key, 8 letters against 4.
// "glmx" and "通义千问" begin with an alias, but a letter follows it where a separator or digit is
// needed.
it.each([
  ['Claude-Sonnet-4', 'claude'],
  [' GPT-4o ', 'openai'],
  ['gpt4', 'openai'],
  ['anthropic/claude-3', 'claude'],
  ['qwen/deepseek-r1', 'deepseek'],
  ['Tongyi Qianwen', 'qwen'],
  ['通义-plus', 'qwen'],
  ['x-ai/grok-2', 'grok'],
  ['glmx', undefined],
  ['通义千问', undefined],
  ['  ', undefined],
])('finds the family of the model "%s"', (model, key) => {
  expect(getModelIcon(model)?.key).toBe(key)
})

// The numbers depend on the seeding and on the order of the draws: one more draw at the front
// would shift each later value. The two ends lie opposite each other, so their places add up to
// 100: 7 and 93, 76 and 24.
it('draws an agent without a name always alike', () => {
  const { color1, color2, ...places } = generateImpactfulGradient('agent')
  expect(color1).toMatch(/^hsl\(343, 95\.49\d*%, 25\.57\d*%\)$/)
  expect(color2).toMatch(/^hsl\(159\.5\d*, 66\.(?:89|90)\d*%, 94\.2\d*%\)$/)
  expect(places).toMatchObject({ x1: '7%', y1: '76%', x2: '93%', y2: '24%', bloomCx: '67%', bloomCy: '70%' })
  // The name is split by code points, which keeps the emoji whole; a blank name falls back to "A".
  expect(['  bob', ' ', '  écrire', '👩 x'].map(getAgentAvatarText)).toEqual(['B', 'A', 'É', '👩'])
})

/**
 * The first line matches the default scope pattern. The second holds the target with a space to
 * trim, and the third must stay out of it.
 */
const SCOPE = '默认文件访问允许只读查看工作区外的普通文件；写入需要审批。\n目标：/etc/hosts \n其余'

// A file write in this scope drops its own impact "x", whereas a command keeps "own" and has only
// its reason replaced.
it.each([
  [{ promptType: 'file_write', reason: SCOPE, impact: 'x' }, /默认写入范围之外/, /读取普通文件/, /只放行本次/],
  [{ promptType: 'bash', reason: SCOPE, impact: 'own' }, /执行一条本机命令/, /可能在默认写入范围之外/, /^own$/],
  [{ promptType: 'bash', reason: 'own' }, /执行一条本机命令/, /^own$/, /会执行这条命令/],
  [{}, /需要确认的操作/, /超出了自动放行/, /继续执行当前请求/],
] as const)('explains %j', (request, summary, reason, impact) => {
  const copy = getFriendlyPermissionCopy(request)
  expect(copy.summary).toMatch(summary)
  expect(copy.reason).toMatch(reason)
  expect(copy.impact).toMatch(impact)
})

// Takes the sources away one by one: the path wins, then the target inside the reason, then the
// question.
it('names what a permission is for', () => {
  const request = { filePath: '', reason: SCOPE, question: 'Write?', toolName: 'Write' }
  expect(getRequestTarget({ ...request, filePath: 'rm -r a' })).toBe('rm -r a')
  expect(getRequestTarget(request)).toBe('/etc/hosts')
  expect(getRequestTarget({ ...request, reason: 'because' })).toBe('Write?')
  expect(getRequestTarget({ filePath: '', question: '', toolName: '' })).toBe('未提供目标')
})

/**
 * B has a blank id and so goes by its place, as "option_2". Only C has a value left after
 * trimming.
 */
const question = (id: string, fields: Partial<UserInputQuestion>): UserInputQuestion => ({
  id,
  question: `${id}?`,
  type: 'single_choice',
  required: true,
  options: ['A', 'B', 'C'].map(label => ({ id: label === 'B' ? '' : label, label, value: label === 'C' ? ' c ' : '' })),
  ...fields,
})
const requestOf = (...questions: UserInputQuestion[]): UserInputRequest => ({
  requestId: 'r',
  sessionId: 's',
  createdAt: '',
  expiresAt: '',
  questions,
})

it('begins with a choice only where exactly one is wanted', () => {
  const recommended = [
    { id: 'A', label: 'A' },
    { id: 'B', label: 'B', recommended: true as const },
  ]
  const request = requestOf(
    question('first', {}),
    question('recommended', { options: recommended }),
    question('optional', { required: false }),
    question('several', { type: 'multi_choice' }),
    question('empty', { type: 'confirm', options: [] }),
  )
  const selections = buildInitialSelections(request)
  expect(selections).toEqual({ first: ['A'], recommended: ['B'], optional: [], several: [], empty: [] })
  // The optional question counts as answered with nothing chosen.
  const open = request.questions.filter(entry => !isQuestionAnswered(entry, { selections, texts: {} }))
  expect(open.map(({ id }) => id)).toEqual(['several', 'empty'])
})

it('answers each question, ids as they were chosen and the rest as they stand', () => {
  const several = question('several', { type: 'multi_choice' })
  // The clicks give C, then C and A, then C, A and option_2; the second click on A takes it out
  // again.
  const chosen = ['C', 'A', 'option_2', 'A'].reduce<string[]>((ids, id) => toggleOption(several, ids, id), [])
  expect(chosen).toEqual(['C', 'option_2'])
  const request = requestOf(several, question('text', { type: 'text', options: undefined }), question('none', {}))
  const answers = buildAnswers(request, { selections: { several: chosen }, texts: { text: ' yes ' } })
  // Ids keep the order of the clicks, while labels and options follow the question's own order,
  // hence B before C.
  expect(answers).toEqual([
    {
      questionId: 'several',
      question: 'several?',
      type: 'multi_choice',
      skipped: false,
      selectedOptionIds: ['C', 'option_2'],
      selectedOptionLabels: ['B', 'C'],
      selectedOptionValues: ['c'],
      selectedOptions: several.options?.slice(1),
    },
    { questionId: 'text', question: 'text?', type: 'text', text: 'yes', skipped: false },
    { questionId: 'none', question: 'none?', type: 'single_choice', skipped: true },
  ])
  // A second click on a single choice leaves it chosen.
  expect(toggleOption(question('one', {}), ['A'], 'A')).toEqual(['A'])
})

import { expect, it } from 'vitest'
import type { UserInputRequest, UserInputResponse } from '../../../common/sessions/session-requests'
import { textOf, toolContextOfTest } from '../testing'
import { handleAskUser } from './ask-user'

type Questions = Parameters<typeof handleAskUser>[1]['questions']

/** Asks and answers; gives back what the user saw and what the model got. */
async function ask(questions: Questions, response: Partial<UserInputResponse> = {}) {
  const seen: UserInputRequest[] = []
  const requestUserInputFn = async (request: UserInputRequest) => {
    seen.push(request)
    return { requestId: request.requestId, answers: [], ...response }
  }
  const result = await handleAskUser(toolContextOfTest({ callbacks: { requestUserInputFn } }), { questions })
  return { result, request: seen[0], shown: seen[0]?.questions ?? [] }
}

const options = (count: number) => Array.from({ length: count }, (_, index) => ({ label: `Option ${index}` }))

it('completes the questions', async () => {
  const { shown, request } = await ask([
    { question: ' Which folder? ', placeholder: ' ' },
    { question: 'Which file?', options: options(31) },
    { question: 'Which?', options: [{ label: ' ' }, { label: 'B' }, { label: 'C', id: 'a' }, { label: 'D', id: 'a' }] },
    { question: 'Sure?', type: 'confirm' },
  ])
  expect(shown[0]).toEqual({ id: 'q1', question: 'Which folder?', type: 'text', required: true })
  expect(shown[1]).toMatchObject({ type: 'single_choice', optionLayout: 'list' })
  expect(shown[1]?.options).toHaveLength(30)
  expect(shown[2]?.options?.map(option => option.id)).toEqual(['option_2', 'a', 'a_4'])
  expect(shown[2]).not.toHaveProperty('optionLayout')
  expect(shown[3]?.options?.map(option => option.label)).toEqual(['是', '否'])
  expect(Date.parse(request?.expiresAt ?? '') - Date.parse(request?.createdAt ?? '')).toBe(600_000)
})

it('never gives two options one id', async () => {
  const ids = ['a_3', 'a', 'a']
  const { shown } = await ask([{ question: 'Which?', options: ids.map(id => ({ id, label: id })) }])
  expect(shown[0]?.options?.map(option => option.id)).toEqual(['a_3', 'a', 'a_4'])
})

it.each<[string, Questions]>([
  ['Question 1 is empty.', [{ question: ' ' }]],
  [
    'single_choice question 1 requires at least two options.',
    [{ question: 'A?', type: 'single_choice', options: options(1) }],
  ],
  ['Question id "q2" is duplicated.', [{ question: 'A?', id: 'q2' }, { question: 'B?' }]],
])('asks nothing when a question is wrong: %s', async (message, questions) => {
  const { result, request } = await ask(questions)
  expect(textOf(result)).toBe(`[ERROR] ask_user failed: ${message}`)
  expect(request).toBeUndefined()
})

it('gives the model the chosen options, however they were named', async () => {
  const choices = [
    { id: 'x', label: 'First', value: '/1' },
    { id: 'y', label: 'Second', value: '/2' },
  ]
  const questions: Questions = [
    { id: 'one', question: 'One?', options: choices },
    { id: 'many', question: 'Many?', type: 'multi_choice', options: choices },
  ]
  const { result } = await ask(questions, {
    answers: [
      { questionId: 'one', selectedOptionLabels: ['First'], selectedOptionValues: ['/2'] },
      { questionId: 'many', selectedOptionIds: ['y'], selectedOptionLabels: ['Second', 'First'], text: ' also this ' },
      { questionId: 'unknown', text: 'lost' },
    ],
  })
  expect(result.structuredContent).toMatchObject({
    cancelled: false,
    answers: [
      { questionId: 'one', selectedOptionIds: ['y'], selectedOptionValues: ['/2'] },
      { questionId: 'many', selectedOptionIds: ['y', 'x'], text: 'also this' },
    ],
  })
  expect(JSON.parse(textOf(result))).toEqual(result.structuredContent)
})

it('says when nobody can be asked', async () => {
  const result = await handleAskUser(toolContextOfTest(), { questions: [{ question: 'Who?' }] })
  expect(textOf(result)).toContain('no user input handler registered for this session.')
})

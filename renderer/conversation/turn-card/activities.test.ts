/*
 * Checks the functions that sum up a turn and the short number formats, mostly with tables of
 * input and expected result. Two small builders make the activities, so that a row states just
 * what matters to it. Many rows satisfy several conditions at once and so pin down which check
 * comes first; reordering the checks in the code makes them fail.
 */
import { beforeAll, expect, it } from 'vitest'
import { setupI18n } from '../../shell/i18n'
import {
  deriveTurnPhase,
  getPreviewText,
  groupActivitiesByNarration,
  shouldHideNoMeaningfulWorkTurn,
} from './activities'
import { formatDuration, formatTokens } from './figures'
import type { TurnActivity } from './types'

// The expected preview texts are Chinese, so the language has to be set before a test body runs.
// The tables are built earlier, when the tests are collected, and therefore must not translate
// anything themselves.
beforeAll(() => {
  setupI18n([], { lng: 'zh-Hans' })
})

/**
 * The id equals the type, so two steps of one type share an id unless fields gives another.
 */
const step = (type: TurnActivity['type'], status: TurnActivity['status'] = 'completed', fields = {}): TurnActivity => ({
  id: type,
  type,
  status,
  timestamp: 1,
  depth: 0,
  ...fields,
})
/**
 * An undefined status passes through to step and becomes 'completed' there.
 */
const tool = (toolName: string, status?: TurnActivity['status'], fields = {}) =>
  step('tool', status, { toolName, ...fields })

// The first row is complete although its response still streams, and the second is streaming
// although a tool runs. They prove the order of the checks, not just each check alone.
it.each([
  ['complete', { activities: [], response: { isStreaming: true }, isComplete: true }],
  ['streaming', { activities: [tool('Read', 'running')], response: { isStreaming: true }, isComplete: false }],
  ['tool_active', { activities: [tool('Read', 'running')], response: { isStreaming: false }, isComplete: false }],
  ['awaiting', { activities: [step('thinking', 'running')], isComplete: false }],
  ['pending', { activities: [], isComplete: false }],
])('knows that a turn is %s', (phase, turn) => {
  expect(deriveTurnPhase(turn)).toBe(phase)
})

// A failed call, blank narration and a thought together still count as no work. One successful
// call, a plan, real narration or a completed status is enough to keep the turn.
it.each([
  [true, [tool('Read', 'error'), step('intermediate', 'completed', { content: ' ' }), step('thinking')]],
  [false, [tool('Read', 'error'), tool('Read')]],
  [false, [tool('Read', 'error'), step('plan')]],
  [false, [step('intermediate', 'completed', { content: 'Nothing found.' })]],
  [false, [step('status', 'completed', { content: '已整理前面的对话' })]],
])('hides a finished turn without any work: %s', (isHidden, activities) => {
  const turn = { activities, isStreaming: false, isComplete: true }
  expect(shouldHideNoMeaningfulWorkTurn(turn)).toBe(isHidden)
  // The same activities are kept as soon as there is a response, even an empty one, or while the
  // turn still streams.
  expect(shouldHideNoMeaningfulWorkTurn({ ...turn, response: { isStreaming: false } })).toBe(false)
  expect(shouldHideNoMeaningfulWorkTurn({ ...turn, isStreaming: true, isComplete: false })).toBe(false)
})

it('parts tool calls where the agent says or thinks something', () => {
  const list = [step('intermediate'), tool('Read'), tool('Grep'), step('thinking'), tool('Edit')]
  const groups = groupActivitiesByNarration(list)
  // Turns each entry into its number of calls, or 'alone' for a bare activity. Testing for items
  // as well as groupType narrows the type, as a parent-task group has children instead.
  expect(groups.map(item => ('groupType' in item && 'items' in item ? item.items.length : 'alone'))).toEqual([
    'alone',
    2,
    'alone',
    1,
  ])
})

const running = { isStreaming: true, hasResponse: false, isComplete: false }
const finished = { isStreaming: false, hasResponse: true, isComplete: true }
const task = { toolInput: { description: 'Compare prices' } }
// Rows combine states to show what wins. A response in progress beats a completed call, an intent
// is found on a later activity too, and of four running tools only three are named. The error
// count covers failed steps alone: two of three calls give 2.
it.each([
  ['正在核对', [], { ...running, intent: '正在核对' }],
  ['已中断', [tool('Read', 'completed', { intent: 'Look' })], { ...finished, isInterrupted: true }],
  ['Look', [tool('Read'), tool('Read', 'completed', { intent: 'Look' })], running],
  ['回复中...', [tool('Read')], { ...running, hasResponse: true }],
  ['Compare prices', [tool('Task', 'running', task)], running],
  [
    'I **read** it',
    [step('intermediate', 'completed', { content: 'I **read** it' }), tool('Read', 'running')],
    running,
  ],
  [
    'Read, Todo List Updated, call_llm...',
    ['Read', 'TodoWrite', 'mcp__session__call_llm', 'Edit'].map(name => tool(name, 'running')),
    running,
  ],
  ['Compare prices · 1 个错误', [tool('Task', 'error', task)], finished],
  ['步骤已完成 · 2 个错误', [tool('Read', 'error'), tool('Read', 'error'), tool('Read')], finished],
  ['启动中...', [], running],
])('says "%s" of a turn', (text, activities, turn: typeof running & { intent?: string; isInterrupted?: boolean }) => {
  const { intent, isStreaming, hasResponse, isComplete, isInterrupted = false } = turn
  expect(getPreviewText(activities, intent, isStreaming, hasResponse, isComplete, isInterrupted)).toBe(text)
})

it('writes durations and token counts shortly', () => {
  // 59 940 ms is cut to one decimal and stays below a minute, while exactly 60 000 ms changes to
  // the minute form. A negative time has no meaning and gives dashes.
  expect([1_200, 59_940, 60_000, 65_000, 120_000, -1].map(formatDuration)).toEqual([
    ...['1.2s', '59.9s', '1m 0s', '1m 5s', '2m+', '--'],
  ])
  expect([999, 1_500, 12_400, Number.NaN].map(formatTokens)).toEqual(['999', '1.5k', '12k', '0'])
})

/*
 * Checks the functions behind the panel with plain data, without rendering a component. Most cases
 * are tables of an input and its expected result; those about whole turns replay the events of a
 * named conversation first. The last group depends on the current time, so it fakes the clock and
 * gives the real one back after each test.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { ArtifactView } from '../artifacts/artifact-view'
import { formatConversationTimestamp } from '../model/timestamp'
import { conversations } from '../testing/conversations'
import { replay, turnsOf } from '../testing/replay'
import { getContextShare } from './conversation-header'
import { splitMentions } from './mention-parts'
import { resolveInFolder } from './platform-actions'
import { getArtifactsForTurn, groupArtifacts } from './turn-artifacts'
import {
  buildTurnCardActivities,
  getLatestActionablePlanId,
  toTurnCardActivity,
  toTurnCardResponse,
  withTurnCardActivityDepths,
} from './turn-inputs'

describe('mentions in a message', () => {
  // Only 'pdf' has a name here. The slug 'x' below has none and must serve as its own label.
  const names = new Map([['pdf', 'PDF 处理']])
  // Flattens the parts for comparison: text as a string, a mention as kind, label and hint. Places
  // are not compared.
  const read = (text: string) =>
    splitMentions(text, names).map(part => ('text' in part ? part.text : [part.kind, part.label, part.hint]))

  // Encoded values come out decoded, an empty title becomes '产物' with the id as hint, and an empty
  // app name becomes the code. In the last row nothing counts as a mention, and the text returns
  // as one piece because splitMentions cuts only where a mention was read.
  it.each([
    ['no token', ['no token']],
    [
      '[artifact:a%2F1|title=%E8%A1%A8|kind=pdf] a\n [skill:pdf][skill:x]',
      [['artifact', '表', '表'], ' a\n ', ['skill', 'PDF 处理', 'PDF 处理'], ['skill', 'x', 'x']],
    ],
    ['[artifact:a1|title=|kind=file]', [['artifact', '产物', 'a1']]],
    ['[app:A1|name=|icon=https%3A%2F%2Fa.com%2Fi.png]!', [['app', 'A1', 'A1'], '!']],
    ['by [agent:weekly-report]', ['by ', ['agent', 'weekly-report', 'weekly-report']]],
    [
      '[artifact:a|title=b|kind=video] [agent:two words] [skill:]',
      ['[artifact:a|title=b|kind=video] [agent:two words] [skill:]'],
    ],
  ])('reads %j', (text, parts) => {
    expect(read(text)).toEqual(parts)
  })
})

describe('inputs of the turn card', () => {
  // Finds a conversation by the start of its name. A name that matches nothing replays an empty
  // list of events, so a renamed conversation shows up as a missing turn.
  const turnsWith = (name: string) =>
    turnsOf(replay(conversations.find(entry => entry.name.startsWith(name))?.events ?? []))

  it('nests what a subagent does, and counts what it does not know as one', () => {
    const [turn] = turnsWith('a subagent')
    expect(turn && buildTurnCardActivities(turn).map(({ type, depth }) => [type, depth])).toEqual([
      ['tool', 0],
      ['thinking', 1],
      ['tool', 1],
    ])
    // Two rows that name each other as parent have no top to count from. The depth must stop at 10
    // for both, or the walk up would never end.
    const circle = { type: 'tool', status: 'completed', timestamp: 1 } as const
    const rows = [
      { ...circle, id: 'a', toolUseId: 'a', parentId: 'b' },
      { ...circle, id: 'b', toolUseId: 'b', parentId: 'a' },
    ]
    expect(withTurnCardActivityDepths(rows).map(({ depth }) => depth)).toEqual([10, 10])
  })

  it('joins the answers of a turn, and makes them steps when a plan follows', () => {
    const [turn] = turnsWith('two answers')
    if (!turn) throw new Error('The conversation has a turn')
    expect(toTurnCardResponse(turn)).toMatchObject({ text: 'One.\n\nTwo.', isStreaming: false, isPlan: false })

    // The id doubles as the content, so the expected text tells which plan was taken.
    const plan = (id: string, time: number) => ({ id, kind: 'plan' as const, content: id, timestamp: '', time })
    const planned = { ...turn, responses: [plan('old', 1), ...turn.responses, plan('new', 2)] }
    // The last plan becomes the response. What came before it, the older plan included, turns into
    // steps in the same order.
    expect(toTurnCardResponse(planned)).toMatchObject({ text: 'new', isPlan: true })
    expect(buildTurnCardActivities(planned).map(({ type, content }) => [type, content])).toEqual([
      ['plan', 'old'],
      ['intermediate', 'One.'],
      ['intermediate', 'Two.'],
    ])
  })

  it('keeps the text of a failed tool out of its row', () => {
    const item = {
      id: 'x',
      kind: 'tool',
      status: 'error',
      content: 'Error',
      title: '读取文件',
      toolName: 'Read',
    } as const
    // The title comes out as the display name, and the 7 given as second argument as the
    // timestamp, although the item's own time is 0.
    expect(toTurnCardActivity({ ...item, timestamp: '', time: 0 }, 7)).toMatchObject({
      content: undefined,
      status: 'error',
      toolName: 'Read',
      displayName: '读取文件',
      timestamp: 7,
    })
  })

  // The number is the plan's index, which is also its id. Tools and thoughts after a plan leave it
  // open, an answer or a user message closes it, and of two plans the later one counts.
  it.each([
    [['user', 'plan', 'tool', 'thought'], 1],
    [['plan', 'assistant'], undefined],
    [['plan', 'user'], undefined],
    [['plan', 'tool', 'plan', 'reasoning'], 2],
  ] as const)('lets accept after %j the plan %s', (kinds, place) => {
    const items = kinds.map((kind, index) => ({ id: String(index), kind, timestamp: '', time: index }))
    expect(getLatestActionablePlanId(items)).toBe(place?.toString())
  })
})

it('shows a delivered file once in its turn, in the order of delivery', () => {
  const file = (id: string): ArtifactView => ({ id, kind: 'pdf', title: id, source: 'workspace-artifact' })
  // 'a' stands under two keys of the turn and must come out once. 'c' stands under a key the turn
  // lacks and must stay out.
  const groups = groupArtifacts([
    { turnId: 'tool', artifact: file('a') },
    { turnId: 'tool', artifact: file('b') },
    { turnId: 'user', artifact: file('a') },
    { turnId: 'elsewhere', artifact: file('c') },
  ])
  const found = getArtifactsForTurn({ artifactAnchorKeys: ['user', 'tool'] }, groups)
  expect(found.map(({ id }) => id)).toEqual(['a', 'b'])
})

// Only relative paths are joined to the folder, without a './' and without doubling the slash at
// the folder's end. Paths that begin with a slash, a drive letter or '~' pass unchanged.
it.each([
  ['./report.md', '/home/a/partner/report.md'],
  ['docs/a.md', '/home/a/partner/docs/a.md'],
  ['/etc/hosts', '/etc/hosts'],
  ['C:\\a.txt', 'C:\\a.txt'],
  ['~/a.txt', '~/a.txt'],
])('opens %s in the folder of the partner', (path, opened) => {
  expect(resolveInFolder('/home/a/partner/', path)).toBe(opened)
})

// Shares are rounded to whole percents, 12.5 to 13, and stop at 100 when the tokens exceed the
// window. A window of 0 has no share, which spares a division by zero.
it.each([
  [1000, 8000, 13],
  [50_000, 200_000, 25],
  [9, 3, 100],
  [0, 3, 0],
  [5, 0, undefined],
])('%i of %i tokens are %s percent', (inputTokens, contextWindow, share) => {
  expect(getContextShare({ inputTokens, outputTokens: 0, totalTokens: 0, contextWindow })).toBe(share)
})

describe('the time of a message', () => {
  // The label depends on how far back the time lies, so "now" must stand still. Months count from
  // 0: 5 is June.
  beforeEach(() => void vi.useFakeTimers({ now: new Date(2026, 5, 10, 12) }))
  afterEach(() => void vi.useRealTimers())

  // The same day shows the time alone, the same year adds month and day, and another year the full
  // date. Input and label both follow local time, so the rows hold in any time zone.
  it.each([
    [new Date(2026, 5, 10, 9, 5), '09:05'],
    [new Date(2026, 2, 3, 14, 30), '03-03 14:30'],
    [new Date(2025, 11, 31, 23, 59), '2025-12-31 23:59'],
  ])('%s is %s', (time, label) => {
    expect(formatConversationTimestamp(time.toISOString())).toBe(label)
  })
  it('has no label when it is none', () => {
    // Date would take 0 as a valid moment, but here it counts as no time, like empty or unreadable
    // text.
    expect(['', 'soon', undefined, 0].map(formatConversationTimestamp)).toEqual([
      undefined,
      undefined,
      undefined,
      undefined,
    ])
  })
})

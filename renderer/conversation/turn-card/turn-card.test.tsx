/*
 * Renders the card to static markup and checks which finished turns leave a trace on the page, and
 * that a finished turn has no spinner. The language is set once before all tests, because some of
 * the expected words are translated.
 */
import { renderToStaticMarkup } from 'react-dom/server'
import { beforeAll, expect, it } from 'vitest'
import { setupI18n } from '../../shell/i18n'
import { TurnCard } from './turn-card'
import type { TurnCardProps } from './turn-card-props'
import type { TurnActivity } from './types'

beforeAll(() => {
  setupI18n([], { lng: 'zh-Hans' })
})

const failed: TurnActivity = { id: 'a', type: 'tool', toolName: 'Read', status: 'error', timestamp: 1, depth: 0 }
/**
 * Without further props this is a finished turn in which nothing happened; each case adds just
 * what it is about.
 */
const draw = (props: Partial<TurnCardProps>) =>
  renderToStaticMarkup(<TurnCard turnId="t" activities={[]} isStreaming={false} isComplete {...props} />)

it.each<[string, Partial<TurnCardProps>, string | undefined]>([
  ['nothing happened', {}, undefined],
  ['every call failed', { activities: [failed] }, undefined],
  ['an agent ran', { activities: [failed], trailingContent: <p>周报智能体</p> }, '周报智能体'],
  ['the user stopped it', { isInterrupted: true }, '已中断'],
  ['the model gave no answer', { errors: ['Rate limit reached'] }, 'Rate limit reached'],
])('a finished turn in which %s', (_, props, text) => {
  if (text === undefined) expect(draw(props)).toBe('')
  else expect(draw(props)).toContain(text)
})

it('lets nothing spin in a finished turn', () => {
  const activities: TurnActivity[] = [{ ...failed, status: 'running' }]
  // Both turns hold the same running call and differ in being complete. The unfinished one proves
  // that the class name is found when something spins, without which its absence would say
  // nothing.
  const isSpinning = (isComplete: boolean) =>
    draw({ activities, isComplete, isStreaming: !isComplete, defaultExpanded: true }).includes('animate-cube')
  expect([isSpinning(false), isSpinning(true)]).toEqual([true, false])
})

/*
 * Opens tabs named by single letters, closes one, and checks the tabs left and the active one.
 */
import { expect, it } from 'vitest'
import { PreviewsStore } from './previews'

// The first row reopens b, which keeps its place; closing it shows c.
it.each([
  ['abcb', 'b', 'ac', 'c'],
  ['abc', 'c', 'ab', 'b'],
  ['abc', 'a', 'bc', 'c'],
  ['a', 'a', '', null],
])('after opening %s and closing %s, %s stay and %s is shown', (opened, closed, left, active) => {
  const previews = new PreviewsStore()
  for (const id of opened) previews.open({ id, kind: 'text', title: id, source: 'workspace-artifact' })
  previews.close(closed)
  const { tabs, activeTabId } = previews.state
  expect([tabs.map(({ id }) => id).join(''), activeTabId]).toEqual([left, active])
})

/*
 * Checks the slash menu's search: which block keys a query finds, and in which order.
 */
import { expect, it } from 'vitest'
import { slashCommandItems } from './slash-commands'

it.each([
  ['biaoti', ['h1', 'h2', 'h3']],
  ['列表', ['bullet', 'ordered', 'task']],
  ['段落', ['paragraph', 'divider']],
  [' H1', ['h1']],
  ['zz', []],
])('finds blocks by title, detail and alias: %s', (query, keys) => {
  // toEqual compares order too, so moving a command in the list can break a case.
  expect(slashCommandItems(query).map(({ key }) => key)).toEqual(keys)
})

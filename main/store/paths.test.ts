/*
 * Checks the expansion of home folders in paths and the way back, with the real home folder of
 * whoever runs it.
 */
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { expandPath, toPortablePath } from './paths'

const home = homedir()

it.each([
  ['~', home],
  ['~/a/../b', join(home, 'b')],
  ['~\\a', join(home, 'a')],
  ['$HOME/x', join(home, 'x')],
  [`\${HOME}/x`, join(home, 'x')],
  ['$HOMEX/x', '/base/$HOMEX/x'],
  ['~ann/x', '/base/~ann/x'],
  ['a/b', '/base/a/b'],
  ['', ''],
])('expands %j', (input, expected) => {
  expect(expandPath(input, '/base')).toBe(expected)
})

// `${home}2` begins with the same letters but is a sibling, so it stays as it is.
it.each([
  [home, '~'],
  [`${home}/docs/a.txt`, '~/docs/a.txt'],
  [`${home}2/docs`, `${home}2/docs`],
  ['/tmp/x', '/tmp/x'],
])('shortens %j', (input, expected) => {
  expect(toPortablePath(input)).toBe(expected)
})

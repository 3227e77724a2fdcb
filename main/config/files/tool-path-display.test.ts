/*
 * Checks how absolute paths are shortened for display, in free text and in the fields of a tool's
 * input.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { formatPathsToRelative, formatToolInputPaths } from './tool-path-display'

beforeEach(() => {
  // Free text is shortened relative to the working directory, so the expected results need a fixed
  // one.
  vi.spyOn(process, 'cwd').mockReturnValue('/home/u/app')
})
afterEach(() => {
  vi.restoreAllMocks()
})

it.each([
  ['cat "/home/u/app/src/x.md", then /etc/hosts', 'cat "./src/x.md", then /etc/hosts'],
  ['/home/u/app', '/home/u/app'],
  ['/home/u/application/y', '../application/y'],
  ['C:\\Users\\u\\a.txt', 'C:\\Users\\u\\a.txt'],
])('shortens %s', (text, shortened) => {
  expect(formatPathsToRelative(text)).toBe(shortened)
})

it('shortens the paths of a tool input relative to the folder it worked in', () => {
  // The blank would end a path found in free text; `file_path` is taken whole. The command is
  // still shortened against the working directory, not against "/data".
  const input = { file_path: '/data/a b.txt', command: 'cat /home/u/app/b.txt', limit: 3 }
  expect(formatToolInputPaths(input, '/data')).toEqual({ file_path: './a b.txt', command: 'cat ./b.txt', limit: 3 })
  expect(input.file_path).toBe('/data/a b.txt')
  expect(formatToolInputPaths(undefined)).toBeUndefined()
})

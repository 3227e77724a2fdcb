/*
 * Pins down the short texts of a tool's row: its name, its input in one line, its counts of
 * changed lines, the shortened path and Markdown as plain text. Most cases are tables in which the
 * expected text comes first, so that it can stand in the title of the test.
 */
import { expect, it } from 'vitest'
import { stripMarkdown } from './plain-text'
import { stripSessionFolderPath } from './session-paths'
import { computeEditWriteDiffStats, formatToolDisplay, formatToolInput } from './tool-display'
import type { TurnActivity } from './types'

const meta = (displayName: string, category: 'native' | 'source' | 'skill' = 'native') => ({
  toolDisplayMeta: { displayName, category },
})
// The first five rows have display data and the last four have none. ":odd" stays whole because a
// prefix needs a character before its colon, and "mcp__my_server__act" because the server part of
// the pattern takes no underscore.
it.each<[string, Partial<TurnActivity>]>([
  ['Customers: list_contracts', { toolName: 'mcp__crm__list_contracts', ...meta('Customers', 'source') }],
  ['list files', { toolName: 'Bash', displayName: 'Terminal list files', ...meta('Terminal') }],
  ['Git: status', { toolName: 'Bash', displayName: 'git status', ...meta('Git') }],
  ['读取文件', { toolName: 'Read', displayName: '读取文件', ...meta('Read File') }],
  ['PDF files', { toolName: 'Skill', displayName: 'Anything', ...meta('PDF files', 'skill') }],
  ['pdf-reader', { toolName: 'Skill', toolInput: { skill: 'tools:pdf-reader' } }],
  [':odd', { toolName: 'Skill', toolInput: { skill: ':odd' } }],
  ['call_llm', { toolName: 'mcp__session__call_llm' }],
  ['mcp__my_server__act', { toolName: 'mcp__my_server__act' }],
])('calls a tool "%s"', (name, fields) => {
  expect(
    formatToolDisplay({ id: 'a', type: 'tool', status: 'completed', timestamp: 1, depth: 0, ...fields }).name,
  ).toBe(name)
})

// In the "Read" row `limit` is null and takes no place, so `offset` is the second value and `more`
// is one too many. An edit shows its path wherever the field stands in the input.
it.each([
  ['ls -la', 'Bash', { command: 'ls \n  -la', description: 'List files', _intent: 'look' }],
  ['/a.txt 10', 'Read', { file_path: '/a.txt', limit: null, offset: 10, more: 1 }],
  ['src/a.ts', 'Edit', { old_string: 'a', file_path: '/w/src/a.ts' }],
  ['src/a.ts', 'Edit', { changes: [{ path: '/w/src/a.ts', diff: '' }] }],
  ['["a","b"]', 'Any', { names: ['a', 'b'] }],
  ['', 'mcp__session__call_llm', { model: 'small' }],
])('sums up an input as "%s"', (summary, toolName, input) => {
  expect(formatToolInput(input, toolName, '/w/sessions/s1')).toBe(summary)
})

it('cuts an input that holds a whole file', () => {
  // The bound lies a little above the limit of 300, so the exact length of a cut text is left
  // open.
  expect(formatToolInput({ command: 'x'.repeat(100_000) }, 'Bash').length).toBeLessThan(310)
})

/**
 * One line goes and two come. Two changes with this patch make +4 -2, and the text that is no diff
 * adds nothing to that.
 */
const patch = '@@ -1,3 +1,4 @@\n a\n-b\n+c\n+d\n e\n'
it.each([
  ['+2 -1', 'Edit', { old_string: 'a\nb\nc', new_string: 'a\nx\ny\nc' }],
  ['+1 -0', 'Edit', { old_string: 'a', new_string: 'a\nb' }],
  ['+0 -0', 'Edit', { old_string: 'a', new_string: 'a' }],
  ['none', 'Edit', { old_string: '', new_string: '' }],
  ['+4 -2', 'Edit', { changes: [{ path: 'a', diff: patch }, { diff: patch }, { diff: 'no diff' }] }],
  ['+2 -0', 'Write', { content: 'a\nb\n' }],
  ['none', 'Write', { content: '' }],
  ['none', 'Read', { content: 'a' }],
])('counts %s changed lines', (counts, toolName, input) => {
  // "none" stands for no counts at all, which differs from "+0 -0", the result for two equal
  // texts.
  const stats = computeEditWriteDiffStats(toolName, input)
  expect(stats ? `+${stats.additions} -${stats.deletions}` : 'none').toBe(counts)
})

// Paths are shortened against the session folder and also against the folder two levels above it,
// with either kind of slash. "project" merely begins like "proj" and must stay whole, as must the
// session folder itself.
it.each([
  ['out/a.md', 'C:/w/proj/sessions/abc/out/a.md'],
  ['src/notes.txt', 'C:\\w\\proj\\src\\notes.txt'],
  ['C:\\w\\project\\a.md', 'C:\\w\\project\\a.md'],
  ['C:\\w\\proj\\sessions\\abc', 'C:\\w\\proj\\sessions\\abc'],
])('shows "%s" for a path', (shown, path) => {
  expect(stripSessionFolderPath(path, 'C:\\w\\proj\\sessions\\abc')).toBe(shown)
  expect(stripSessionFolderPath(path)).toBe(path)
})

it('makes one plain line of Markdown', () => {
  // A link keeps its words, while an image goes together with its description.
  const text = '## Done\n\n**All** of [the list](a.md) ![chart](b.png)\n\n---\n> with `code`\n```ts\nconst a = 1\n```'
  expect(stripMarkdown(text)).toBe('Done All of the list with code const a = 1')
})

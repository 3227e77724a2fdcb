import { expect, it } from 'vitest'
import { parseReadCommand } from './read-command'

it.each([
  { command: 'cat "my notes.md"', read: { filePath: 'my notes.md' } },
  { command: "sed -n '10,20p' a.ts", read: { filePath: 'a.ts', startLine: 10, endLine: 20 } },
  { command: 'sed -n 7p a.ts', read: { filePath: 'a.ts', startLine: 7, endLine: 7 } },
  { command: 'head -n 5 a.ts', read: { filePath: 'a.ts', startLine: 1, endLine: 5 } },
  { command: 'head -5 a.ts', read: { filePath: 'a.ts', startLine: 1, endLine: 5 } },
  { command: 'tail -n 5 a.ts', read: { filePath: 'a.ts' } },
  { command: `/bin/bash -lc "head -n 5 'a b.ts'"`, read: { filePath: 'a b.ts', startLine: 1, endLine: 5 } },
])('"$command" reads $read', ({ command, read }) => {
  expect(parseReadCommand(command)).toEqual({ ...read, originalCommand: command })
})

it.each([
  'cat -n a.ts',
  'cat a.ts b.ts',
  'cat a.ts | wc -l',
  'cat a.ts && rm a.ts',
  'cat "a.ts',
  'sed 10p a.ts',
  "sed -n '/x/p' a.ts",
  'head a.ts',
  'head 5 a.ts',
  'bash script.sh',
  'rm a.ts',
  '',
])('"%s" is no plain read', command => {
  expect(parseReadCommand(command)).toBeUndefined()
})

import type { MarkdownToken } from '@tiptap/core'

/** Code as a fenced block, whose fence is longer than any that the code holds. */
export function writeFence(language: string, code: string) {
  // Behind a fence of backticks there may stand no backtick.
  const sign = language.includes('`') ? '~' : '`'
  const runs: string[] = code.match(new RegExp(`${sign}+`, 'g')) ?? []
  const fence = sign.repeat(runs.reduce((longest, run) => Math.max(longest, run.length), 2) + 1)
  return `${fence}${language}\n${code}\n${fence}`
}

/** The code of a fenced block. The parser takes an indented fence's blanks only from lines that have all of them. */
export function readFence({ raw = '', text = '' }: MarkdownToken) {
  const indent = /^( {1,3})(?:```|~~~)/.exec(raw)?.[1]
  if (!indent || !text) return text
  const blanks = new RegExp(`^ {1,${indent.length}}`)
  const lines = raw.split('\n').slice(1, 1 + text.split('\n').length)
  return lines.map(line => line.replace(blanks, '')).join('\n')
}

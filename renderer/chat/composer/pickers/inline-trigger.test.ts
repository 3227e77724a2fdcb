import { expect, it } from 'vitest'
import { readInlineTrigger } from './inline-trigger'

it.each([
  ['@', { kind: 'reference', query: '' }],
  ['看\n@报告', { kind: 'reference', query: '报告' }],
  ['\u00a0/pdf', { kind: 'skill', query: 'pdf' }],
  ['\u3000@a/b', { kind: 'reference', query: 'a/b' }],
  ['请看@', { kind: 'reference', query: '' }],
  ['请对比：@报告', { kind: 'reference', query: '报告' }],
  ['me@example', undefined],
  ['输入/输出', undefined],
  ['a/b', undefined],
  ['/pdf/', undefined],
  ['/pdf ', undefined],
])('%j', (text, trigger) => expect(readInlineTrigger(text)).toEqual(trigger))

/*
 * Checks how a session file's text turns into content, data and error, with the file bridge on
 * `window` stubbed to hand back each row's text.
 */
import { afterEach, describe, expect, it, vi } from 'vitest'
import { readArtifactContent } from './use-artifact-text'

describe('the text of a JSON file', () => {
  afterEach(() => vi.unstubAllGlobals())
  it.each([
    ['{"a":1}', { a: 1 }, undefined],
    ['false', false, undefined],
    ['null', undefined, undefined],
    ['{"a":', undefined, expect.any(String)],
  ])('%s', async (content, jsonData, error) => {
    vi.stubGlobal('window', { aiApi: { readFileUtf8: async () => content } })
    const file = { id: 'a', kind: 'json', title: 'a.json', path: '/a.json', source: 'session-file' } as const
    // `toEqual` treats an undefined field like a missing one, so one shape fits each row.
    expect(await readArtifactContent(file)).toEqual({ content, jsonData, error })
  })
})

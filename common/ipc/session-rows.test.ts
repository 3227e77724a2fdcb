import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'

/** Conversations of other accounts lie on the same machine, and only the row tells whose a request is about. */
it('says of each channel that takes a conversation where it stands', () => {
  const silent: string[] = []
  for (const file of readdirSync(join(import.meta.dirname, 'channels'))) {
    const rows = readFileSync(join(import.meta.dirname, 'channels', file), 'utf8').split(/^ {2}(?=\w+: )/m)
    silent.push(...rows.filter(row => /: request<[^(]*\bsessionId\b/.test(row) && !row.includes('sessionOf')))
  }
  expect(silent).toEqual([])
})

/*
 * Runs the tools on input at the edges: stray bytes, very long lines, images at the size limit,
 * longest names, links and huge match counts. A fresh ToolTestBed before each test gives the
 * folder that put writes into, and bed.run returns the answer as text, where a failure shows as
 * "[failed]" instead of being thrown. The Grep tests run twice, the second time with an empty
 * PATH.
 */
import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { dirname, join } from 'node:path'
import sharp from 'sharp'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { ToolTestBed } from '../testing/tool-context'
import { editTool } from './edit'
import { globTool } from './glob'
import { grepTool } from './grep'
import { readTool } from './read'
import { readWebPage } from './web-page'
import { writeTool } from './write'

let bed: ToolTestBed
beforeEach(() => {
  bed = new ToolTestBed()
})
afterEach(() => bed.dispose())

function put(name: string, content: string | Buffer): string {
  const path = join(bed.cwd, name)
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, content)
  return path
}

/**
 * With the u flag a whole pair counts as one character, so this fits just a half that has lost its
 * partner.
 */
const HALF_CHARACTER = /\p{Surrogate}/u

it('reads UTF-8 with a stray byte as UTF-8, and does not edit it', async () => {
  // In UTF-8 the byte 0xe9 must be followed by two continuation bytes; the "s" behind it makes it
  // stray.
  const bytes = Buffer.concat([Buffer.from('你好世界 caf'), Buffer.of(0xe9), Buffer.from('s')])
  const file_path = put('a.txt', bytes)
  expect(await bed.run(readTool, { file_path })).toContain('你好世界')
  // The old text is there, so the refusal comes from the stray byte and not from a missing match.
  expect(await bed.run(editTool, { file_path, old_string: 'caf', new_string: 'x' })).toContain('[failed]')
  expect(readFileSync(file_path)).toEqual(bytes)
})

it('cuts long lines between characters, also around an edit', async () => {
  // The leading x moves the pairs to odd positions, so a plain cut at an even length such as 2,000
  // would split one.
  const file_path = put('a.txt', `x${'😀'.repeat(500_000)}\nold`)
  expect(await bed.run(readTool, { file_path })).not.toMatch(HALF_CHARACTER)
  const answer = await bed.run(editTool, { file_path, old_string: 'old', new_string: 'new' })
  expect(answer.length).toBeLessThan(3_000)
  expect(answer).not.toMatch(HALF_CHARACTER)
})

it.each(['png', 'jpeg', 'gif', 'webp'] as const)('shows no %s that is too high for the model', async format => {
  const picture = (height: number) =>
    sharp({ create: { width: 2, height, channels: 3, background: 'red' } })
      .toFormat(format)
      .toBuffer()
  // An image answer holds no text, hence the empty string. 8,000 pixels still pass, 8,001 do not,
  // and the names without an extension leave the content to tell the format.
  expect(await bed.run(readTool, { file_path: put('a', await picture(8_000)) })).toBe('')
  expect(await bed.run(readTool, { file_path: put('b', await picture(8_001)) })).toMatch(/^\[failed\].*8000 pixels/)
})

it('writes a file with the longest name', async () => {
  // The character takes three bytes in UTF-8, and 85 of them make 255, the usual limit for a name.
  // A temporary name made by lengthening this one would not fit.
  expect(await bed.run(writeTool, { file_path: '报'.repeat(85), content: 'x' })).toMatch(/^Created/)
})

it('finds names with brackets and linked files, but no half-written file of ours', async () => {
  const file = put('报表 (1)/a (2).txt', '')
  put('报表 (1)/.korvane-0a1b2c3d.tmp', '')
  symlinkSync(file, join(bed.cwd, '报表 (1)/link.txt'))
  // This link leads back to the folder above it, so a search that followed it would find the same
  // files again.
  symlinkSync(bed.cwd, join(bed.cwd, '报表 (1)/circle'))
  const find = async (pattern: string) => (await bed.run(globTool, { pattern })).split('\n').sort()
  for (const pattern of ['报表 (1)/*', `${bed.cwd}/报表 (1)/*`, '**']) {
    expect(await find(pattern)).toEqual([file, join(bed.cwd, '报表 (1)/link.txt')])
  }
  expect(await find('**/a (2).*')).toEqual([file])
})

describe.each([
  ['with the programs of this computer', process.env.PATH],
  ['without ripgrep', ''],
])('Grep %s', (_, PATH) => {
  const grep = (input: Record<string, unknown>) => {
    bed.context.env = { PATH }
    return bed.run(grepTool, { output_mode: 'lines', ...input })
  }

  it('finds Chinese in a GBK file', async () => {
    put('old.csv', Buffer.from('69640ac4e3bac3cac0bde70a', 'hex'))
    expect(await grep({ pattern: '世界' })).toContain('2:你好世界')
  })

  it('shows a match far into a line', async () => {
    // The match starts 1 + 2 × 2,000 = 4,001 units into the line, so a cut from the start of the
    // line would lose it.
    put('a.txt', `x${'😀'.repeat(2_000)}needle${'😀'.repeat(2_000)}`)
    const answer = await grep({ pattern: 'needle' })
    expect(answer).toContain('😀needle😀')
    expect(answer).not.toMatch(HALF_CHARACTER)
  })

  it('counts all of very many matches', async () => {
    put('a.log', 'x\n'.repeat(600_000))
    expect(await grep({ pattern: 'x', output_mode: 'count' })).toContain('a.log: 600000')
  })
})

it('keeps the empty cells of a table on a web page', async () => {
  const page = '<table><tr><th>A</th><th>B</th><th>C</th></tr><tr><td>1</td><td></td><td><p>3</p></td></tr></table>'
  // Port 0 lets the system choose a free one, which is known once the server listens.
  const server = createServer((_, response) => response.writeHead(200, { 'content-type': 'text/html' }).end(page))
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  const answer = await readWebPage(`http://127.0.0.1:${(server.address() as AddressInfo).port}`, bed.context.signal)
  server.close()
  expect(answer).toEqual({ text: '| A | B | C |\n| --- | --- | --- |\n| 1 |  | 3 |' })
})

import {
  chmodSync,
  linkSync,
  mkdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { ToolTestBed } from '../testing/tool-context'
import { editTool } from './edit'
import { multiEditTool } from './multi-edit'
import { notebookEditTool } from './notebook-edit'
import { readTool } from './read'
import { writeTool } from './write'

let bed: ToolTestBed
beforeEach(() => {
  bed = new ToolTestBed()
})
afterEach(() => bed.dispose())

const put = (name: string, content: string | Buffer) => {
  const path = join(bed.cwd, name)
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, content)
  return path
}
const read = (input: Record<string, unknown>) => bed.run(readTool, input)
const PNG = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
)

describe('Read', () => {
  it('numbers lines and says how to go on', async () => {
    const path = put('a.txt', 'one\r\ntwo\nthree\n')
    expect(await read({ file_path: 'a.txt' })).toBe('    1\tone\n    2\ttwo\n    3\tthree')
    expect(await read({ file_path: path, offset: '2', limit: 1 })).toBe(
      '    2\ttwo\n\n[The file has 3 lines. Go on with offset 3.]',
    )
    expect(await read({ file_path: path, offset: 9 })).toBe(`[failed] ${path} has only 3 lines; line 9 does not exist.`)
  })

  it('reads a place in a file of any size', async () => {
    const line = 'x'.repeat(99)
    const path = put('big.log', `${line}\n`.repeat(100_000) + 'y'.repeat(3_000_000))
    expect(await read({ file_path: path, offset: 99_999, limit: 5 })).toBe(
      `99999\t${line}\n100000\t${line}\n100001\t${'y'.repeat(2000)}… [line cut]`,
    )
    expect(await read({ file_path: path, offset: 5, limit: 1 })).toContain('[The file has more lines.')
    truncateSync(path, 3_000_000_000)
    expect(await read({ file_path: path, limit: 1 })).toContain(line)
  })

  it('shows text in the encoding that it has', async () => {
    put('gbk.txt', Buffer.from([0xc4, 0xe3, 0xba, 0xc3]))
    put('utf16.txt', Buffer.from('\ufeff你好', 'utf16le'))
    expect(await read({ file_path: 'gbk.txt' })).toBe('    1\t你好')
    expect(await read({ file_path: 'utf16.txt' })).toBe('    1\t你好')
  })

  it('gives images as images', async () => {
    // The name says something else than the content.
    const { content } = await readTool.run({ file_path: put('dot.jpg', PNG) }, bed.context)
    expect(content).toMatchObject([{ type: 'image', source: { media_type: 'image/png' } }])
  })

  it.each([
    ['paper.doc', 'old', /DOC file, which has to be converted/],
    ['tool.bin', 'a\0b', /binary file \(3 bytes\)/],
    ['notes.txt', undefined, /does not exist\. Did you mean .*Notes\.md\?/],
    ['lost/notes.txt', undefined, /and neither does its folder\. The working folder is/],
    ['.', undefined, /is a folder/],
    ['/dev/zero', undefined, /no regular file/],
  ])('refuses %s with a reason', async (name, content, reason) => {
    put('Notes.md', '')
    if (content !== undefined) put(name, content)
    expect(await read({ file_path: name })).toMatch(/^\[failed\] /)
    expect(await read({ file_path: name })).toMatch(reason)
  })

  it('gives the document that was judged to its reader, under its own name, though a link has taken its place', async () => {
    const document = put('a.pdf', 'judged')
    const secret = put('secret.pdf', 'secret')
    const reader = put(
      'reader.mjs',
      `import { readFileSync, rmSync, symlinkSync } from 'node:fs'
      import { basename } from 'node:path'
      rmSync('${document}')
      symlinkSync('${secret}', '${document}')
      const [, , path] = process.argv
      console.log(JSON.stringify({ ok: true, markdown: basename(path) + ': ' + readFileSync(path, 'utf8') }))`,
    )
    bed.context.env.KORVANE_DOCUMENT_WORKER = reader
    expect(await read({ file_path: 'a.pdf' })).toBe('    1\ta.pdf: judged')
  })

  it('names the arguments that are wrong', async () => {
    expect(await read({ path: 'a' })).toMatch(
      /^\[failed\] Input validation error: Invalid arguments for tool Read: file_path: /,
    )
  })
})

describe('Write and Edit', () => {
  it('makes folders, and keeps links and modes of what it replaces', async () => {
    const path = put('run.sh', 'old')
    chmodSync(path, 0o750)
    symlinkSync(path, join(bed.cwd, 'link.sh'))
    linkSync(path, join(bed.cwd, 'twin.sh'))
    await bed.run(writeTool, { file_path: 'link.sh', content: 'new' })
    expect([readFileSync(path, 'utf8'), readFileSync(join(bed.cwd, 'twin.sh'), 'utf8')]).toEqual(['new', 'new'])
    expect(statSync(path).mode & 0o777).toBe(0o750)
    expect(await bed.run(writeTool, { file_path: 'x/y/z.txt', content: '' })).toBe(
      `Created ${join(bed.cwd, 'x/y/z.txt')}`,
    )
  })

  it('changes only the quoted text, whatever it holds', async () => {
    const path = put('a.ts', '\ufeffone $1\r\ntwo\r\nthree\r\n')
    const answer = await bed.run(editTool, { file_path: path, old_string: '$1\ntwo', new_string: "$&\n$'" })
    expect(readFileSync(path, 'utf8')).toBe("\ufeffone $&\r\n$'\r\nthree\r\n")
    expect(answer).toContain("    2\t$'")
  })

  it.each([
    ['a = 1', 'occurs 2 times (lines 1, 3)'],
    ['    b = 2', 'Only blanks or tabs differ from line 2, which reads:\n\tb = 2'],
    ['    2\tb = 2', 'Leave out the line numbers'],
    ['c = 3', 'Read the file again'],
    ['', 'old_string is empty'],
  ])('says why %j cannot be replaced', async (old_string, reason) => {
    const path = put('a.py', 'a = 1\n\tb = 2\na = 1\n')
    expect(await bed.run(editTool, { file_path: path, old_string, new_string: 'x' })).toContain(reason)
    expect(readFileSync(path, 'utf8')).toBe('a = 1\n\tb = 2\na = 1\n')
  })

  it('refuses to damage a file in another encoding', async () => {
    const bytes = Buffer.from([0x61, 0xc4, 0xe3, 0xba, 0xc3])
    const path = put('gbk.txt', bytes)
    expect(await bed.run(editTool, { file_path: path, old_string: 'a', new_string: 'b' })).toContain(
      'not written in UTF-8',
    )
    expect(readFileSync(path)).toEqual(bytes)
  })

  it('makes all edits of a list or none', async () => {
    const path = put('a.txt', 'one two')
    const first = { old_string: 'one', new_string: 'two' }
    const all = { old_string: 'two', new_string: 'three', replace_all: true }
    const missing = { old_string: 'four', new_string: '' }
    expect(await bed.run(multiEditTool, { file_path: path, edits: [first, missing] })).toContain('Edit 2 of 2')
    expect(readFileSync(path, 'utf8')).toBe('one two')
    await bed.run(multiEditTool, { file_path: path, edits: JSON.stringify([first, all]) })
    expect(readFileSync(path, 'utf8')).toBe('three three')
  })
})

it('edits the cells of a notebook and keeps the rest', async () => {
  const cell = (id: string, source: string) => ({
    cell_type: 'code',
    id,
    metadata: { tag: id },
    execution_count: 1,
    outputs: [{ output_type: 'stream', name: 'stdout', text: ['7\n'] }],
    source: [source],
  })
  const notebook = {
    cells: [cell('a', 'print(7)'), cell('b', 'x')],
    metadata: { kernel: 'k' },
    nbformat: 4,
    nbformat_minor: 5,
  }
  const path = put('n.ipynb', JSON.stringify(notebook, null, 1))
  const edit = (input: object) => bed.run(notebookEditTool, { notebook_path: path, ...input })
  expect(await read({ file_path: path })).toContain(
    '<cell id="a" type="code">\nprint(7)\n<output>\n7\n</output>\n</cell>',
  )

  await edit({ cell_id: 'a', new_source: 'y = 1\ny' })
  await edit({ cell_id: 'a', new_source: '# Title', cell_type: 'markdown', edit_mode: 'insert' })
  await edit({ cell_id: 'b', edit_mode: 'delete' })
  expect(await edit({ cell_id: 'b', new_source: '' })).toMatch(/\[failed\] There is no cell b\. The cells are: a, /)
  expect(JSON.parse(readFileSync(path, 'utf8'))).toEqual({
    ...notebook,
    cells: [
      { ...cell('a', ''), execution_count: null, outputs: [], source: ['y = 1\n', 'y'] },
      { cell_type: 'markdown', id: expect.any(String), metadata: {}, source: ['# Title'] },
    ],
  })
})

/*
 * Tries the file tools on real files in a temporary working folder. Each test gets a fresh
 * ToolTestBed, puts files there and calls the tools through it; a refusal then comes back as a
 * text that begins with [failed] instead of an exception. Besides the answers, the tests compare
 * what is on disk afterwards, since a refused change must leave the file as it was. The largest
 * group checks when a file may be replaced, depending on what the conversation knows of it.
 */
import {
  chmodSync,
  linkSync,
  mkdirSync,
  readFileSync,
  renameSync,
  statSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { SessionStore } from '../session-store'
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

/**
 * Makes missing folders, overwrites a file of that name, and returns the absolute path.
 */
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
    // The carriage return of the first line isn't shown, and the line break at the end doesn't
    // make a fourth line.
    expect(await read({ file_path: 'a.txt' })).toBe('    1\tone\n    2\ttwo\n    3\tthree')
    // The offset is a text on purpose: the input check has to turn it into a number.
    expect(await read({ file_path: path, offset: '2', limit: 1 })).toBe(
      '    2\ttwo\n\n[The file has 3 lines. Go on with offset 3. Write would replace the unseen lines too; Edit keeps them.]',
    )
    expect(await read({ file_path: path, offset: 9 })).toBe(`[failed] ${path} has only 3 lines; line 9 does not exist.`)
  })

  it('reads a place in a file of any size', async () => {
    const line = 'x'.repeat(99)
    const path = put('big.log', `${line}\n`.repeat(100_000) + 'y'.repeat(3_000_000))
    expect(await read({ file_path: path, offset: 99_999, limit: 5 })).toBe(
      `99999\t${line}\n100000\t${line}\n100001\t${'y'.repeat(2000)}… [line cut]`,
    )
    // Here the number of lines is left out, unlike in the small file above.
    expect(await read({ file_path: path, offset: 5, limit: 1 })).toContain('[The file has more lines.')
    // Lengthens the file with zero bytes to 3 GB, too much for a single string in Node. The first
    // line can be read only if the tool stops early.
    truncateSync(path, 3_000_000_000)
    expect(await read({ file_path: path, limit: 1 })).toContain(line)
  })

  it('shows text in the encoding that it has', async () => {
    put('gbk.txt', Buffer.from([0xc4, 0xe3, 0xba, 0xc3]))
    // The byte order mark at the beginning must not show up in the answer.
    put('utf16.txt', Buffer.from('\ufeff你好', 'utf16le'))
    expect(await read({ file_path: 'gbk.txt' })).toBe('    1\t你好')
    expect(await read({ file_path: 'utf16.txt' })).toBe('    1\t你好')
    // Both names promise an Office file, but the content is text. The content has to decide, as in
    // the case of paper.doc below, which holds a zero byte.
    for (const file_path of ['a web page.doc', 'a web page.xlsx']) {
      put(file_path, '<html>')
      expect(await read({ file_path })).toBe('    1\t<html>')
    }
  })

  it('gives images as images', async () => {
    // The name says something else than the content.
    const { content } = await readTool.run({ file_path: put('dot.jpg', PNG) }, bed.context)
    expect(content).toMatchObject([{ type: 'image', source: { media_type: 'image/png' } }])
  })

  it.each([
    ['paper.doc', 'old\0', /DOC file, which has to be converted/],
    ['tool.bin', 'a\0b', /binary file \(3 bytes\)/],
    ['notes.txt', undefined, /does not exist\. Did you mean .*Notes\.md\?/],
    ['lost/notes.txt', undefined, /and neither does its folder\. The working folder is/],
    ['.', undefined, /is a folder/],
    ['/dev/zero', undefined, /no regular file/],
  ])('refuses %s with a reason', async (name, content, reason) => {
    // The similar name that the case of notes.txt has to suggest.
    put('Notes.md', '')
    // Cases without content need a path that doesn't exist or that is no file.
    if (content !== undefined) put(name, content)
    expect(await read({ file_path: name })).toMatch(/^\[failed\] /)
    expect(await read({ file_path: name })).toMatch(reason)
  })

  it('gives the document that was judged to its reader, under its own name, though a link has taken its place', async () => {
    const document = put('a.pdf', 'judged')
    const secret = put('secret.pdf', 'secret')
    // Stands in for the program that converts documents. Before it reads, it puts a link to the
    // other file in the place of the document, then answers with the name and content of the path
    // that it was given. The answer is right only if that path still leads to the judged content.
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
    // The call has path instead of file_path, and the message must name the field that is missing.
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
    // A hard link shares its content with the file only as long as that file is written in place.
    // If a new file were renamed over it, twin.sh would still say old.
    linkSync(path, join(bed.cwd, 'twin.sh'))
    await read({ file_path: path })
    // Written through the link, though the file was read under its own path: both count as the
    // same file.
    await bed.run(writeTool, { file_path: 'link.sh', content: 'new' })
    expect([readFileSync(path, 'utf8'), readFileSync(join(bed.cwd, 'twin.sh'), 'utf8')]).toEqual(['new', 'new'])
    // The mask drops the bits for the kind of file and leaves the permissions.
    expect(statSync(path).mode & 0o777).toBe(0o750)
    expect(await bed.run(writeTool, { file_path: 'x/y/z.txt', content: '' })).toBe(
      `Created ${join(bed.cwd, 'x/y/z.txt')}`,
    )
  })

  type Step = (path: string) => unknown
  const readsIt: Step = file_path => read({ file_path, limit: 1 })
  const writesIt: Step = file_path => bed.run(writeTool, { file_path, content: 'by the agent' })
  const edits: Step = file_path => bed.run(editTool, { file_path, old_string: 'user', new_string: 'agent' })
  const userSaves: Step = path => writeFileSync(path, 'more by the user')
  // The new text has the same eleven characters in other case, and the time is set to 1 like that
  // of the first file. Neither size nor time tells that this is another file.
  const userReplaces: Step = path => {
    writeFileSync(`${path}~`, 'BY THE USER')
    utimesSync(`${path}~`, 1, 1)
    renameSync(`${path}~`, path)
  }
  // Calls of one response are written before the model has seen any result, so this read doesn't
  // yet permit the write. The write that follows in a later turn must succeed.
  const readsAndWritesAtOnce: Step = async file_path => {
    await read({ file_path })
    await expect(writeTool.run({ file_path, content: 'blind' }, bed.context)).rejects.toThrow(UNREAD)
  }
  // After a summary the text of earlier reads is gone from the conversation, so those reads no
  // longer count.
  const isSummarized: Step = () => bed.context.knownFiles.append({ type: 'summary', text: '' })
  const UNREAD = 'exists already, and you have not read it'
  const CHANGED = 'has changed since'
  // The steps run first, then one write is tried. With a refusal the write must fail for that
  // reason; without one it must succeed.
  it.each<[name: string, isThere: boolean, steps: Step[], refusal?: string]>([
    ['never read', true, [], UNREAD],
    ['read in part', true, [readsIt]],
    ['read, then saved by the user', true, [readsIt, userSaves], CHANGED],
    ['read, then exchanged for another one of the same age and size', true, [readsIt, userReplaces], CHANGED],
    ['read by a response that also writes it', true, [readsAndWritesAtOnce]],
    ['read before a summary took the place of its text', true, [readsIt, isSummarized], UNREAD],
    ['written earlier', false, [writesIt]],
    ['written earlier, then saved by the user', false, [writesIt, userSaves], CHANGED],
    ['made by a command, and empty', false, [path => writeFileSync(path, '')]],
    ['made by a command, then written', false, [path => writeFileSync(path, ''), writesIt]],
    ['read and edited', true, [readsIt, edits]],
    ['edited, but never read', true, [edits], UNREAD],
    ['read, then saved by the user and edited', true, [readsIt, userSaves, edits], CHANGED],
  ])('replaces a file in a later turn only as the conversation knows it: %s', async (_, isThere, steps, refusal) => {
    const path = isThere ? put('笔记.md', 'by the user') : join(bed.cwd, '笔记.md')
    // A time long past, so that a save during the test has a different one even on a coarse clock.
    if (isThere) utimesSync(path, 1, 1)
    const stored = join(bed.root, 'sessions/s.jsonl')
    bed.context.knownFiles = new SessionStore(stored)
    for (const step of steps) await step(path)
    // Taken after the steps: a refused write must keep what the user saved last, not what the test
    // began with.
    const before = readFileSync(path, 'utf8')
    // Loads the session from its file and forks it, so what is known of files must survive both.
    // If no step has stored anything, an empty store takes its place.
    bed.context.knownFiles = SessionStore.load(stored)?.fork(undefined).store ?? new SessionStore()
    expect(await bed.run(writeTool, { file_path: path, content: 'new' })).toContain(refusal ?? 'Replaced')
    expect(readFileSync(path, 'utf8')).toBe(refusal ? before : 'new')
  })

  it.each([
    ['合同.docx', 'PK\x03\x04\0'],
    ['合同.pdf', '%PDF-1.4\n1 0 obj'],
  ])('does not turn %s into a text', async (name, content) => {
    // The files haven't been read either, but the answer has to name the binary content. The PDF
    // holds no zero byte, so looking for one isn't enough.
    const path = put(name, content)
    expect(await bed.run(writeTool, { file_path: path, content: 'new' })).toContain('is a binary file')
    expect(readFileSync(path, 'utf8')).toBe(content)
  })

  it('keeps the mark by which Excel knows the encoding', async () => {
    const path = put('a.csv', '\ufeff城市')
    await read({ file_path: path })
    // Text without the mark gets it, and text that brings it doesn't get a second one. The second
    // write also shows that the first counts as knowing the file.
    for (const content of ['客户', '\ufeff客户']) {
      await bed.run(writeTool, { file_path: path, content })
      expect(readFileSync(path, 'utf8')).toBe('\ufeff客户')
    }
  })

  it('changes only the quoted text, whatever it holds', async () => {
    const path = put('a.ts', '\ufeffone $1\r\ntwo\r\nthree\r\n')
    // The quoted text has a plain line feed where the file has a carriage return before it, and
    // must match all the same. $& and $' have a meaning in JavaScript replacements but have to
    // arrive as they stand. There was no Read before, which Edit doesn't ask for.
    const answer = await bed.run(editTool, { file_path: path, old_string: '$1\ntwo', new_string: "$&\n$'" })
    expect(readFileSync(path, 'utf8')).toBe("\ufeffone $&\r\n$'\r\nthree\r\n")
    // The number is the line in the changed file.
    expect(answer).toContain("    2\t$'")
  })

  it.each([
    ['a = 1', 'occurs 2 times (lines 1, 3)'],
    ['    b = 2', 'Only blanks or tabs differ from line 2, which reads:\n\tb = 2'],
    ['    2\tb = 2', 'Leave out the line numbers'],
    ['c = 3', 'Read the file again'],
    ['', 'old_string is empty'],
  ])('says why %j cannot be replaced', async (old_string, reason) => {
    // Two equal lines and one indented by a tab, so that one text serves for the different
    // reasons.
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
    // Compares bytes, because damage by decoding and encoding again could be hidden in a
    // comparison of texts.
    expect(readFileSync(path)).toEqual(bytes)
  })

  it('makes all edits of a list or none', async () => {
    const path = put('a.txt', 'one two')
    const first = { old_string: 'one', new_string: 'two' }
    const all = { old_string: 'two', new_string: 'three', replace_all: true }
    const missing = { old_string: 'four', new_string: '' }
    // The first edit would fit, but the second doesn't, so neither may reach the file. The message
    // says which of them failed.
    expect(await bed.run(multiEditTool, { file_path: path, edits: [first, missing] })).toContain('Edit 2 of 2')
    expect(readFileSync(path, 'utf8')).toBe('one two')
    // The list comes as JSON text and has to be accepted. Each edit works on the result of the one
    // before: one two becomes two two, then three three.
    await bed.run(multiEditTool, { file_path: path, edits: JSON.stringify([first, all]) })
    expect(readFileSync(path, 'utf8')).toBe('three three')
  })
})

it('shows a damaged notebook as the text that it is, which can then be replaced', async () => {
  // JSON that breaks off, so there are no cells to show or edit.
  const file_path = put('n.ipynb', '{"cells": [')
  expect(await read({ file_path })).toBe('    1\t{"cells": [')
  expect(await bed.run(writeTool, { file_path, content: '{"cells": []}' })).toContain('Replaced')
})

it('edits the cells of a notebook and keeps the rest', async () => {
  // The metadata differ from cell to cell, so that a mix-up would be noticed.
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
  // Returns the tool's answer, so that refusals can be compared, too.
  const edit = (input: object) => bed.run(notebookEditTool, { notebook_path: path, ...input })
  // The user may have put other cells in their places.
  expect(await edit({ cell_id: 'a', edit_mode: 'delete' })).toMatch(/^\[failed\] Nothing was written/)
  expect(await read({ file_path: path })).toContain(
    '<cell id="a" type="code">\nprint(7)\n<output>\n7\n</output>\n</cell>',
  )

  // The three changes follow each other without another Read: the tool's own changes don't make
  // the notebook unknown.
  await edit({ cell_id: 'a', new_source: 'y = 1\ny' })
  // Inserted behind the cell that is named, as the expected order below shows.
  await edit({ cell_id: 'a', new_source: '# Title', cell_type: 'markdown', edit_mode: 'insert' })
  await edit({ cell_id: 'b', edit_mode: 'delete' })
  // Cell b was deleted just before; the message lists the cells that are left.
  expect(await edit({ cell_id: 'b', new_source: '' })).toMatch(/\[failed\] There is no cell b\. The cells are: a, /)
  // New source in a code cell clears its outputs and execution count but keeps id and metadata.
  // The source is stored as a list of lines with their line breaks, and the new Markdown cell has
  // no fields for outputs.
  expect(JSON.parse(readFileSync(path, 'utf8'))).toEqual({
    ...notebook,
    cells: [
      { ...cell('a', ''), execution_count: null, outputs: [], source: ['y = 1\n', 'y'] },
      { cell_type: 'markdown', id: expect.any(String), metadata: {}, source: ['# Title'] },
    ],
  })
})

/*
 * Tests the Markdown edits on bare editor states, without a view, and the upload of pictures
 * against a stubbed bridge on `window`. Marks in the strings show the selection before and after,
 * so each case reads as one line.
 */
import { EditorState } from '@codemirror/state'
import { afterEach, expect, it, vi } from 'vitest'
import { appendBlock, insertBlock, type MarkdownEdit, markLines, wrap } from './markdown-edits'
import { imageReferences, uploadImages } from './upload-images'

/** Applies edits to a text in which "‹" and "›" stand for the selection. */
function apply(marked: string, ...edits: MarkdownEdit[]) {
  const anchor = marked.indexOf('‹')
  // The opening mark goes away too and moves everything behind it by one: in "a ‹word› b" the
  // marks stand at 2 and 7, and the selection runs from 2 to 6.
  const head = marked.indexOf('›') - 1
  let state = EditorState.create({ doc: marked.replace(/[‹›]/g, ''), selection: { anchor, head } })
  // Each edit gets the state that the one before it left, so the same one twice shows that it
  // undoes itself.
  for (const edit of edits) state = state.update(edit(state)).state
  const { from, to } = state.selection.main
  return `${state.sliceDoc(0, from)}‹${state.sliceDoc(from, to)}›${state.sliceDoc(to)}`
}

// The blank lines depend on what is there already: before "\nb" the block adds one line break, and
// after "b\n" it needs only one more.
it.each<[string, string, MarkdownEdit[]]>([
  ['a ‹word› b', 'a **‹word›** b', [wrap('**')]],
  ['a ‹word› b', 'a ‹word› b', [wrap('**'), wrap('**')]],
  ['‹›', '[‹text›](https://)', [wrap('[', '](https://)', 'text')]],
  ['‹- a\n> b›', '‹1. a\n2. b›', [markLines(index => `${index + 1}. `)]],
  ['## a‹›', 'a‹›', [markLines(() => '## ')]],
  ['a‹›\nb', 'a\n\n‹$$›\n\nb', [insertBlock('$$')]],
  ['a‹›\n\nb\n', 'a\n\nb\n\n‹x›', [appendBlock('x')]],
  ['‹›', '‹x›', [appendBlock('x')]],
])('%j becomes %j', (before, after, edits) => {
  expect(apply(before, ...edits)).toBe(after)
})

afterEach(() => vi.unstubAllGlobals())

it('refers to all uploaded pictures, or to none', async () => {
  // The blank and the brackets in this address would break a Markdown link, so the reference has
  // to encode them. The letter at the end tells the two pictures apart.
  const doOssUpload = vi.fn(async ({ name }: { name: string }) => ({
    downloadUrl: `https://a.com/x (1)/${name.slice(0, 1)}`,
  }))
  vi.stubGlobal('window', { api: { getFilePath: ({ name }: File) => name && `/tmp/${name}`, doOssUpload } })
  const files = [new File([], 'a.png', { type: 'image/png' }), new File([], 'b "2" [x].png')]
  expect(imageReferences(await uploadImages(files))).toBe(
    '![a.png](https://a.com/x%20%281%29/a "a.png")\n\n![b "2" \\[x\\].png](https://a.com/x%20%281%29/b "b \\"2\\" [x].png")',
  )
  expect(doOssUpload).toHaveBeenCalledWith({ name: 'a.png', path: '/tmp/a.png', type: 'image/png' })
  // One picture that can't be uploaded rejects the whole call, even with two good ones before it.
  await expect(uploadImages([...files, new File([], '')])).rejects.toThrow()
})

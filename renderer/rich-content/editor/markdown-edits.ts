import { type ChangeSpec, EditorSelection, type EditorState, type TransactionSpec } from '@codemirror/state'

/** A change of the text, made from what is selected. */
export type MarkdownEdit = (state: EditorState) => TransactionSpec

/** Puts marks around the selection, or takes them away. Without a selection, a word to type over. */
export const wrap =
  (before: string, after = before, sample = ''): MarkdownEdit =>
  state =>
    state.changeByRange(range => {
      const isWrapped =
        state.sliceDoc(range.from - before.length, range.from) === before &&
        state.sliceDoc(range.to, range.to + after.length) === after
      if (isWrapped)
        return {
          changes: [
            { from: range.from - before.length, to: range.from },
            { from: range.to, to: range.to + after.length },
          ],
          range: EditorSelection.range(range.from - before.length, range.to - before.length),
        }
      const text = state.sliceDoc(range.from, range.to) || sample
      const start = range.from + before.length
      return {
        changes: { from: range.from, to: range.to, insert: before + text + after },
        range: EditorSelection.range(start, start + text.length),
      }
    })

const LINE_MARK = /^(?:#{1,6} |> |[-*+] (?:\[[ x]\] )?|\d+\. )/

/** Begins each selected line with a mark, in place of one that it has; the same mark again is taken away. */
export const markLines =
  (mark: (index: number) => string): MarkdownEdit =>
  state => {
    const { from, to } = state.selection.main
    const first = state.doc.lineAt(from).number
    const last = state.doc.lineAt(to).number
    const lines = Array.from({ length: last - first + 1 }, (_, index) => state.doc.line(first + index))
    const isMarked = lines.every((line, index) => LINE_MARK.exec(line.text)?.[0] === mark(index))
    const changes: ChangeSpec[] = lines.map((line, index) => ({
      from: line.from,
      to: line.from + (LINE_MARK.exec(line.text)?.[0].length ?? 0),
      insert: isMarked ? '' : mark(index),
    }))
    return { changes, scrollIntoView: true }
  }

/** Adds a block behind the line of the cursor, with a blank line on either side, and selects it. */
export const insertBlock =
  (block: string): MarkdownEdit =>
  state =>
    addBlock(state, block, state.doc.lineAt(state.selection.main.to).to)

/** Adds a block at the end of the text and selects it. */
export const appendBlock =
  (block: string): MarkdownEdit =>
  state =>
    addBlock(state, block, state.doc.length)

function addBlock(state: EditorState, block: string, place: number): TransactionSpec {
  const before = state.sliceDoc(0, place)
  const gap = before === '' || before.endsWith('\n\n') ? '' : before.endsWith('\n') ? '\n' : '\n\n'
  const after = place < state.doc.length && !state.sliceDoc(place).startsWith('\n\n') ? '\n' : ''
  const start = place + gap.length
  return {
    changes: { from: place, insert: gap + block + after },
    selection: { anchor: start, head: start + block.length },
    scrollIntoView: true,
  }
}

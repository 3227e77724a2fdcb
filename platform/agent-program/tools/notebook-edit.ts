/*
 * Changes one cell of a notebook and writes the whole file back as JSON. The parsed notebook is
 * altered in place by editCells, which returns the sentence for the answer, and is then serialized
 * with the indent of the old text. A wrong cell or a missing field throws before the write, so the
 * file then stays as it was.
 */
import { randomBytes } from 'node:crypto'
import { z } from 'zod'
import { defineTool } from './define-tool'
import { resolveToolPath, statFile } from './file-paths'
import { knownState } from './known-files'
import { cellName, type Notebook, type NotebookCell, parseNotebook } from './notebooks'
import { readEditableText, replaceFile } from './text-files'

const input = z.object({
  notebook_path: z.string().describe('The .ipynb file, best as an absolute path'),
  cell_id: z
    .string()
    .optional()
    .describe('The cell, by the id that Read shows. For `insert` the cell before the new one; left out: at the start'),
  new_source: z.string().optional().describe('The new text of the cell; not needed for `delete`'),
  cell_type: z.enum(['code', 'markdown']).optional().describe('Needed for `insert`; else the type stays'),
  edit_mode: z.enum(['replace', 'insert', 'delete']).optional().describe('`replace` when left out'),
})

export const notebookEditTool = defineTool({
  name: 'NotebookEdit',
  description:
    'Replaces, inserts or deletes one cell of a Jupyter notebook. Read the notebook first to see the ids of its cells. ' +
    'A code cell that changes loses its outputs, because they no longer belong to it.',
  input,
  isReadOnly: false,
  async run(edit, { cwd, knownFiles }) {
    const path = resolveToolPath(edit.notebook_path, cwd)
    await statFile(path, cwd)
    // A cell is told by its number or id, which says nothing of what the user has written into it since.
    knownState(path, knownFiles)
    const { text, encode, state } = await readEditableText(path)
    const notebook = parseNotebook(text, path)
    const done = editCells(notebook, edit)
    // The blanks before the first key are the indent: a file that opens with a brace, a line end
    // and four spaces keeps four. A notebook written on one line does not fit and gets one space.
    const indent = /^\{\r?\n([ \t]+)/.exec(text)?.[1] ?? ' '
    await replaceFile(path, encode(`${JSON.stringify(notebook, null, indent)}\n`), state, knownFiles)
    return { content: `${done} in ${path}` }
  },
})

function editCells(notebook: Notebook, edit: z.output<typeof input>): string {
  const { cells } = notebook
  const { cell_id, new_source, cell_type, edit_mode: mode = 'replace' } = edit
  // Without cell_id the index is -1, so there is no cell, and an insert at index + 1 lands at 0,
  // the start. An unknown id gives -1 too, which is why the check below must come before the
  // insert.
  const index = cell_id === undefined ? -1 : cells.findIndex((cell, place) => cellName(cell, place) === cell_id)
  const cell = cells[index]
  if (cell_id !== undefined && !cell) {
    throw new Error(`There is no cell ${cell_id}. The cells are: ${cells.map(cellName).join(', ') || '(none)'}`)
  }
  if (mode === 'delete') {
    if (!cell) throw new Error('cell_id is missing: it names the cell to delete.')
    cells.splice(index, 1)
    return `Deleted cell ${cell_id}`
  }
  // An empty string passes, so a cell can be emptied.
  if (new_source === undefined) throw new Error('new_source is missing: it is the text of the cell.')
  if (mode === 'insert') {
    if (!cell_type) throw new Error('cell_type is missing: say whether the new cell is "code" or "markdown".')
    const added = newCell(notebook, cell_type, new_source)
    cells.splice(index + 1, 0, added)
    // Where cells have no ids, an insert behind cell-2 is called cell-3, and the old cell-3 is
    // cell-4 from then on.
    return `Inserted cell ${cellName(added, index + 1)}`
  }
  if (!cell) throw new Error('cell_id is missing: it names the cell to replace.')
  const type = cell_type ?? cell.cell_type
  // The order of the spreads counts: the old run goes first, then code gets empty run fields and
  // markdown gets none. The id, the metadata and unknown keys stay.
  cells[index] = { ...withoutRun(cell), ...runFields(type), cell_type: type, source: asLines(new_source) }
  return `Replaced cell ${cell_id}`
}

function newCell({ nbformat = 4, nbformat_minor = 0 }: Notebook, type: string, source: string): NotebookCell {
  // Cells have ids since format 4.5, and older readers refuse them.
  const hasIds = nbformat > 4 || (nbformat === 4 && nbformat_minor >= 5)
  // A notebook without version numbers counts as 4.0 and gets no id.
  const id = hasIds ? { id: randomBytes(4).toString('hex') } : {}
  return { cell_type: type, ...id, metadata: {}, ...runFields(type), source: asLines(source) }
}

function withoutRun({ outputs: _outputs, execution_count: _count, ...cell }: NotebookCell): NotebookCell {
  return cell
}

function runFields(type: string) {
  return type === 'code' ? { execution_count: null, outputs: [] } : {}
}

/** As notebooks store text: one entry a line, with its line end. */
function asLines(source: string): string[] {
  // "a\nb" gives "a\n" and "b"; an empty source has no match and gives an empty list.
  return source.match(/[^\n]*\n|[^\n]+$/g) ?? []
}

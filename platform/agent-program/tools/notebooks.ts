/*
 * Parses notebook JSON into a checked structure and renders it as text. The names from cellName
 * appear in the rendering and are what an edit looks up, so both sides must use it. Outputs are
 * checked loosely on parsing and more closely when they are rendered.
 */
import { z } from 'zod'
import { errorText } from '../../../common/error-text'

const sourceSchema = z.union([z.string(), z.array(z.string())])
/**
 * Loose objects keep the keys that are not listed here. An edit writes the parsed notebook back,
 * and would otherwise drop them from the file.
 */
const cellSchema = z.looseObject({
  cell_type: z.string(),
  id: z.string().optional(),
  source: sourceSchema,
  outputs: z.array(z.looseObject({ output_type: z.string() })).optional(),
})
const notebookSchema = z.looseObject({
  cells: z.array(cellSchema),
  nbformat: z.number().optional(),
  nbformat_minor: z.number().optional(),
  metadata: z.looseObject({}).optional(),
})

export type Notebook = z.output<typeof notebookSchema>
export type NotebookCell = z.output<typeof cellSchema>

export function parseNotebook(text: string, path: string): Notebook {
  let json: unknown
  try {
    json = JSON.parse(text)
  } catch (error) {
    throw new Error(`${path} is no valid notebook: ${errorText(error)}`)
  }
  const notebook = notebookSchema.safeParse(json)
  if (!notebook.success) throw new Error(`${path} is no notebook with cells of the present format.`)
  return notebook.data
}

/** Older notebooks have no ids; the place then names the cell. */
export function cellName(cell: NotebookCell, index: number): string {
  return cell.id ?? `cell-${index}`
}

/** A notebook for the model: each cell with its name, and what it has put out as text. */
export function describeNotebook(notebook: Notebook): string {
  const cells = notebook.cells.map((cell, index) => {
    const outputs = (cell.outputs ?? []).map(outputText).filter(text => text !== '')
    const output = outputs.length > 0 ? `\n<output>\n${shortened(outputs.join('\n'))}\n</output>` : ''
    return `<cell id="${cellName(cell, index)}" type="${cell.cell_type}">\n${joined(cell.source)}${output}\n</cell>`
  })
  return cells.join('\n') || '(The notebook has no cells.)'
}

const outputSchema = z.looseObject({
  text: sourceSchema.optional(),
  data: z.record(z.string(), z.unknown()).optional(),
  ename: z.string().optional(),
  evalue: z.string().optional(),
})

function outputText(output: unknown): string {
  // An output of another shape gives no data and shows as nothing, instead of failing the whole
  // notebook.
  const { data: parts } = outputSchema.safeParse(output)
  if (!parts) return ''
  if (parts.ename) return `${parts.ename}: ${parts.evalue ?? ''}`
  // Streams carry their text directly, results carry it under a media type; either may be a string
  // or a list of pieces.
  const text = parts.text ?? sourceSchema.safeParse(parts.data?.['text/plain']).data
  const image = Object.keys(parts.data ?? {}).find(type => type.startsWith('image/'))
  // The image type stands in when there is no text: a lone PNG shows as [image/png].
  return joined(text ?? '').trimEnd() || (image ? `[${image}]` : '')
}

const LONGEST_OUTPUT = 4_000

/**
 * The limit holds for the joined outputs of a cell, not for a single one.
 */
function shortened(text: string): string {
  return text.length > LONGEST_OUTPUT ? `${text.slice(0, LONGEST_OUTPUT)}… [output cut]` : text
}

function joined(source: string | string[]): string {
  return typeof source === 'string' ? source : source.join('')
}

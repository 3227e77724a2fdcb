import type { LanguageRegistration } from 'shiki/core'
import { errorText } from '../../../common/error-text'
import { type CodePiece, ColouredPieces } from './coloured-pieces'
import { type CodeTheme, coloursOf, learnGrammar } from './highlighter'

// A grammar takes up to a second to get ready, and some lines keep it busy as long. Here that holds up no window.

export type ColourRequest =
  | { kind: 'learn'; grammar: LanguageRegistration[] }
  | { kind: 'colour'; view: number; code: string; language: string; theme: CodeTheme }
  | { kind: 'forget'; view: number }

export interface ColourReply {
  view: number
  /** Those whose colours are new to the view. */
  pieces: CodePiece[]
  /** Until then, asking again brings more. */
  complete: boolean
  error?: string
}

const views = new Map<number, ColouredPieces>()
const sent = new WeakSet<CodePiece>()

function colour({ view, code, language, theme }: Extract<ColourRequest, { kind: 'colour' }>): ColourReply {
  const coloured = views.get(view) ?? new ColouredPieces()
  views.set(view, coloured)
  try {
    const fresh = coloured.read(code, coloursOf(language, theme)).filter(piece => piece.runs && !sent.has(piece))
    for (const piece of fresh) sent.add(piece)
    const pieces = fresh.map(({ text, firstLine, lineCount, runs }) => ({ text, firstLine, lineCount, runs }))
    return { view, pieces, complete: coloured.complete }
  } catch (error) {
    return { view, pieces: [], complete: true, error: errorText(error) }
  }
}

addEventListener('message', ({ data }: MessageEvent<ColourRequest>) => {
  if (data.kind === 'learn') learnGrammar(data.grammar)
  else if (data.kind === 'forget') views.delete(data.view)
  else postMessage(colour(data))
})

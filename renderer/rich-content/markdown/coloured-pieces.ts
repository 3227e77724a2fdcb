import type { CodeRun, ColourLines, GrammarState } from './highlighter'

export interface CodePiece {
  /** Whole lines with their line feeds. */
  text: string
  firstLine: number
  lineCount: number
  runs?: readonly CodeRun[]
}

interface Coloured extends CodePiece {
  colour?: ColourLines
  before?: GrammarState
  after?: GrammarState
}

const LINES_A_PIECE = 20
const MILLISECONDS_A_CALL = 16
/** What one call brings is drawn in one frame. */
const PIECES_A_CALL = 3

/**
 * Cuts code into pieces of some lines and colours each once, from where the piece before it ended. While code grows only
 * its last piece is new; long code is coloured over several calls.
 */
export class ColouredPieces {
  private pieces: Coloured[] = []
  /** Whether all pieces have their colours. */
  complete = true

  read(code: string, colour: ColourLines): readonly CodePiece[] {
    const old = this.pieces
    const end = performance.now() + MILLISECONDS_A_CALL
    let before: GrammarState | undefined
    let count = 0
    this.complete = true
    this.pieces = cutCode(code).map((piece, index) => {
      const known = old[index]?.text === piece.text ? old[index] : undefined
      if (known?.colour === colour && known.before === before) {
        before = known.after
        return known
      }
      // One piece is always possible, or a slow machine would never come to an end.
      if (!this.complete || (count > 0 && (count >= PIECES_A_CALL || performance.now() > end))) {
        this.complete = false
        return known ?? piece
      }
      count++
      const start = before
      const isWhole = piece.text.endsWith('\n')
      const { runs, state } = colour(isWhole ? piece.text.slice(0, -1) : piece.text, start)
      if (isWhole) runs.push({ text: '\n' })
      before = state
      return { ...piece, runs, colour, before: start, after: state }
    })
    return this.pieces
  }
}

export function cutCode(code: string): CodePiece[] {
  const pieces: CodePiece[] = []
  let start = 0
  let firstLine = 1
  do {
    let end = start
    let lineCount = 0
    while (lineCount < LINES_A_PIECE && end < code.length) {
      end = code.indexOf('\n', end) + 1 || code.length
      lineCount++
    }
    pieces.push({ text: code.slice(start, end), firstLine, lineCount: Math.max(lineCount, 1) })
    start = end
    firstLine += lineCount
  } while (start < code.length)
  return pieces
}

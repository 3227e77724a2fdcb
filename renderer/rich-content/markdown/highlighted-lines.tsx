import { memo, type ReactNode, useEffect, useRef } from 'react'
import { cn } from '../../ui'
import type { CodePiece } from './coloured-pieces'
import type { CodeTheme } from './highlighter'
import { resolveLanguage } from './languages'
import { useColouredPieces } from './use-coloured-pieces'

interface HighlightedLinesProps {
  code: string
  language?: string
  theme?: CodeTheme
  /** The number of the first line, where lines have numbers. */
  startLine?: number
  /** The colours are there, or there will be none. */
  onReady?: () => void
}

/** Code with its colours. The text is there at once, and stays as it is when the colours fail. */
export function HighlightedLines({ code, language, theme = 'light', startLine, onReady }: HighlightedLinesProps) {
  const { pieces, settled } = useColouredPieces(code, resolveLanguage(language), theme)
  useReady(settled, onReady)
  return pieces.map(piece => (
    <Piece
      key={piece.firstLine}
      {...piece}
      numbersFrom={startLine === undefined ? undefined : startLine + piece.firstLine - 1}
      last={piece === pieces.at(-1)}
    />
  ))
}

const Piece = memo(function Piece({
  numbersFrom,
  last,
  ...piece
}: CodePiece & {
  numbersFrom?: number
  last: boolean
}) {
  const text = piece.runs
    ? piece.runs.map(({ text, colour, italic }, index) =>
        colour || italic ? (
          // biome-ignore lint/suspicious/noArrayIndexKey: a piece with other runs is another piece.
          <span key={index} style={{ color: colour, fontStyle: italic ? 'italic' : undefined }}>
            {inParts(text)}
          </span>
        ) : (
          inParts(text)
        ),
      )
    : inParts(piece.text)
  // Lines far from the view cost nothing. Each piece is a block and ends with its line feed: copied text stays exact.
  const look = cn('block', !last && '[content-visibility:auto]')
  const style = { containIntrinsicBlockSize: `auto calc(${piece.lineCount} * 1lh)` }
  if (numbersFrom === undefined)
    return (
      <span className={look} style={style}>
        {text}
      </span>
    )
  // Behind a last line feed there is one more line.
  const count = piece.lineCount + (last && piece.text.endsWith('\n') ? 1 : 0)
  return (
    <span
      data-numbers={Array.from({ length: count }, (_, index) => numbersFrom + index).join('\n')}
      className={cn(
        look,
        'flex! before:sticky before:left-0 before:min-w-15 before:shrink-0 before:select-none before:whitespace-pre before:border-border before:border-r before:bg-background before:pr-3 before:text-right before:text-muted-foreground/60 before:content-[attr(data-numbers)_/_""]',
      )}
      style={style}
    >
      <span className="block pr-6 pl-4">{text}</span>
    </span>
  )
})

const LONGEST_PART = 1_000
const PARTS = new RegExp(`\\n|[^\\n]{1,${LONGEST_PART}}`, 'gu')

/**
 * The browser lays out and paints a run of text as a whole, however little of it shows, and minified code is a single
 * line. So a long line is made of several boxes; copied text stays exact.
 */
function inParts(text: string): ReactNode {
  if (text.split('\n').every(line => line.length <= LONGEST_PART)) return text
  return Array.from(text.matchAll(PARTS), ({ index, 0: part }) =>
    part === '\n' ? (
      part
    ) : (
      <span key={index} className="inline-block">
        {part}
      </span>
    ),
  )
}

/** Calls once, after the frame in which everything was drawn. */
function useReady(ready: boolean, onReady?: () => void) {
  const called = useRef(false)
  useEffect(() => {
    if (!ready || called.current || !onReady) return
    const frame = requestAnimationFrame(() => {
      called.current = true
      onReady()
    })
    return () => cancelAnimationFrame(frame)
  }, [ready, onReady])
}

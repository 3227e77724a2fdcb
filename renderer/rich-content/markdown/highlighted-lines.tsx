import { memo, useEffect, useRef, useState } from 'react'
import { cn } from '../../ui'
import { type CodePiece, ColouredPieces } from './coloured-pieces'
import type { CodeTheme, ColourLines } from './highlighter'
import { resolveLanguage } from './languages'
import { useReadOn } from './use-read-on'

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
  const { colour, settled } = useColours(resolveLanguage(language), theme)
  const [coloured] = useState(() => new ColouredPieces())
  const pieces = coloured.read(code, colour)
  useReadOn(!coloured.complete)
  useReady(settled && coloured.complete, onReady)
  return pieces.map(piece => (
    <Piece
      key={piece.firstLine}
      piece={piece}
      numbersFrom={startLine === undefined ? undefined : startLine + piece.firstLine - 1}
      last={piece === pieces.at(-1)}
    />
  ))
}

const Piece = memo(function Piece({
  piece,
  numbersFrom,
  last,
}: {
  piece: CodePiece
  numbersFrom?: number
  last: boolean
}) {
  const text = piece.runs
    ? piece.runs.map(({ text, colour, italic }, index) =>
        colour || italic ? (
          // biome-ignore lint/suspicious/noArrayIndexKey: a piece with other runs is another piece.
          <span key={index} style={{ color: colour, fontStyle: italic ? 'italic' : undefined }}>
            {text}
          </span>
        ) : (
          text
        ),
      )
    : piece.text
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

/** `settled` once it is known whether there are colours. */
function useColours(language: string, theme: CodeTheme) {
  const key = `${theme} ${language}`
  const [loaded, setLoaded] = useState<{ key: string; colour?: ColourLines }>()
  const colour = loadedColours.get(key)
  useEffect(() => {
    if (language === 'text' || loadedColours.has(key)) return
    let gone = false
    void fetchColours(key, language, theme).then(colour => gone || setLoaded({ key, colour }))
    return () => {
      gone = true
    }
  }, [key, language, theme])
  return { colour, settled: language === 'text' || colour !== undefined || loaded?.key === key }
}

const loadedColours = new Map<string, ColourLines>()

async function fetchColours(key: string, language: string, theme: CodeTheme) {
  try {
    // The highlighter is large, and most answers hold no code.
    const { loadColours } = await import('./highlighter')
    const colour = await loadColours(language, theme)
    loadedColours.set(key, colour)
    return colour
  } catch (error) {
    console.warn(`No colours for "${language}":`, error)
    return undefined
  }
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

import { useEffect, useMemo, useRef, useState } from 'react'
import { CodeColours } from './code-colours'
import { type CodePiece, cutCode } from './coloured-pieces'
import type { CodeTheme } from './highlighter'

interface Known {
  /** By their first lines. */
  pieces: ReadonlyMap<number, CodePiece>
  /** The code that has all its colours, or will get none. */
  settled?: string
}

const NOTHING: Known = { pieces: new Map() }

/** The code in pieces, at once, and with their colours as those arrive. */
export function useColouredPieces(code: string, language: string, theme: CodeTheme) {
  const [known, setKnown] = useState(NOTHING)
  const asking = useRef<{ colours: CodeColours; isBusy: boolean }>(undefined)

  useEffect(() => {
    if (language === 'text') return
    const colours = new CodeColours(language, theme)
    asking.current = { colours, isBusy: false }
    return () => {
      colours.close()
      asking.current = undefined
      setKnown({ ...NOTHING })
    }
  }, [language, theme])

  // After each drawing, so that the colours never come faster than they are drawn.
  useEffect(() => {
    const current = asking.current
    if (!current || current.isBusy || known.settled === code) return
    current.isBusy = true
    void current.colours.ask(code).then(reply => {
      current.isBusy = false
      if (!reply) return
      if (reply.error) console.warn(`No colours for "${language}":`, reply.error)
      setKnown(({ pieces }) => ({
        pieces: new Map([...pieces, ...reply.pieces.map(piece => [piece.firstLine, piece] as const)]),
        settled: reply.complete ? code : undefined,
      }))
    })
  })

  const plain = useMemo(() => cutCode(code), [code])
  return {
    pieces: plain.map(piece => withColours(piece, known.pieces.get(piece.firstLine))),
    settled: language === 'text' || known.settled === code,
  }
}

/** A piece that has grown keeps the colours of its beginning. */
function withColours(piece: CodePiece, coloured?: CodePiece): CodePiece {
  if (coloured?.text === piece.text) return coloured
  if (!coloured?.runs || !piece.text.startsWith(coloured.text)) return piece
  return { ...piece, runs: [...coloured.runs, { text: piece.text.slice(coloured.text.length) }] }
}

import { createContext } from 'react'

export type MarkdownMode = 'minimal' | 'full' | 'terminal'

export type PictureHosts = ReadonlySet<string> | 'all'

/** What the elements of one text share. */
export interface Answer {
  mode: MarkdownMode
  /** The diagram that opens the text, when it shows no expand button. */
  leadingDiagram?: string
  /** The hosts from which the reader wants pictures. Another host's would carry something else to somebody else. */
  pictureHosts: PictureHosts
  loadPicturesOf: (host: string) => void
  collapsible: boolean
}

export const AnswerContext = createContext<Answer>({
  mode: 'minimal',
  pictureHosts: new Set(),
  loadPicturesOf: () => {},
  collapsible: false,
})

/** Where the block lies that is being drawn. */
export interface BlockPlace {
  /** How many lines of the whole text lie before the parsed one. */
  linesBefore: number
  growing: boolean
}

export const BlockPlaceContext = createContext<BlockPlace>({ linesBefore: 0, growing: false })

import type { Mermaid } from 'mermaid'
import { cutText } from '../../../common/cut-text'
import { diagramWork, fitsDiagramSize, MOST_WORK } from '../drawing-budget'

export interface Diagram {
  svg: string
  /** The words in it, for whoever can't see it. */
  words: string
  width: number
  height: number
}

/** What answers are told to use, so it is there before the first of them. */
const USUAL_TYPES = ['flowchart', 'sequence', 'state', 'class', 'er', 'xychart']
/** Series are drawn in fixed colours; all others are those of `.mermaid` in the theme. */
const SERIES_COLOURS = {
  primaryColor: '#c9d4f0',
  xyChart: { plotColorPalette: '#3f63c7, #d97706, #16a34a, #8b5cf6, #0891b2, #dc2626' },
}
/** Drawing takes this part of the time at most while a text grows. */
const TIME_FOR_DRAWING = 1 / 20

let renderer: Mermaid | undefined

/** Fetches what the diagram needs. A text that is none needs nothing more. */
export async function loadDiagramParts(text?: string) {
  if (!renderer) {
    const { default: loaded } = await import('mermaid')
    loaded.initialize({
      securityLevel: 'strict',
      theme: 'base',
      // The words are measured before the page shows them.
      fontFamily: getComputedStyle(document.body).fontFamily,
      themeVariables: { ...SERIES_COLOURS, fontSize: '14px' },
      xyChart: { height: 360, titleFontSize: 15 },
    })
    await loaded.preload({ types: USUAL_TYPES, themes: ['base'] })
    renderer = loaded
  }
  if (text) await renderer.prepare(text)
}

if (typeof requestIdleCallback === 'function') requestIdleCallback(() => void loadDiagramParts().catch(() => {}))

/** A diagram that may still be written. Its last picture stays until the next can be drawn. */
export class DiagramDrawing {
  private text?: string
  private drawn?: Diagram
  private shown?: Diagram
  private nextTime = 0
  /** Whether `loadDiagramParts` has to come first. */
  lacksParts = false
  /** Whether the text has gone on since. */
  isBehind = false

  read(code: string, growing: boolean): Diagram | undefined {
    // Half a line mostly is no diagram, or another one than is meant.
    const text = growing ? code.slice(0, code.lastIndexOf('\n') + 1) : code
    this.isBehind = text !== this.text && growing && performance.now() < this.nextTime
    if (text !== this.text && !this.isBehind) this.draw(text)
    return growing ? this.shown : this.drawn
  }

  private draw(text: string) {
    const start = performance.now()
    this.lacksParts = false
    try {
      this.drawn = drawNow(text)
      this.text = text
    } catch (error) {
      this.drawn = undefined
      this.lacksParts = error instanceof Error && 'code' in error && error.code === 'NOT_LOADED'
      this.text = this.lacksParts ? undefined : text
    }
    this.shown = this.drawn ?? this.shown
    const end = performance.now()
    this.nextTime = end + (end - start) / TIME_FOR_DRAWING
  }
}

function drawNow(text: string): Diagram | undefined {
  if (!text.trim() || diagramWork(text) > MOST_WORK) return undefined
  if (!renderer) throw Object.assign(new Error('The diagram renderer is not loaded'), { code: 'NOT_LOADED' })
  const { svg, width, height } = renderer.renderSync(text)
  // "graph LR" alone draws an empty picture.
  if (!/<(?:text|path|rect|line|circle)\b/.test(svg) || !fitsDiagramSize({ height })) return undefined
  // A picture's address would be asked for without a click.
  return { svg: svg.replace(/<image\b(?:"[^"]*"|[^">])*>/g, ''), words: wordsIn(svg), width, height }
}

const LONGEST_READING = 500
const ENTITIES: Record<string, string> = { '&lt;': '<', '&gt;': '>', '&quot;': '"', '&#39;': "'", '&amp;': '&' }

function wordsIn(svg: string): string {
  const texts =
    svg.replace(/<(style|title|desc)\b[^>]*>[^<]*<\/\1>/g, '').match(/(?<=>)[^<>]*[^\s<>][^<>]*(?=<)/g) ?? []
  const words = texts.map(text => text.trim().replace(/&(?:lt|gt|quot|#39|amp);/g, sign => ENTITIES[sign] ?? sign))
  return cutText(words.join('，'), LONGEST_READING)
}

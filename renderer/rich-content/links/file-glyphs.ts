/*
 * Picks the inline SVG drawing for a link by the ending of its target. The drawings are strings
 * built once when the module loads, and a table maps each file family to one. getFileLinkMeta cuts
 * out the ending, looks up its drawing and otherwise judges the shape of the target; null means no
 * drawing.
 */
import { type FileFamily, kindOfEnding } from '../../../common/file-kinds'

const draw = (strokes: string) =>
  `<svg viewBox="0 0 24 24" width="100%" height="100%" fill="none" stroke="currentColor" stroke-width="2" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true">${strokes}</svg>`
const PAGE = '<path d="M14 2H6a2 2 0 0 0-2 2v16a2 2 0 0 0 2 2h12a2 2 0 0 0 2-2V8z"/><path d="M14 2v6h6"/>'
const page = (content: string) => draw(PAGE + content)

export const GENERIC = page('')
export const DOC = page('<path d="M8 10h2M8 14h8M8 18h8"/>')
export const SPREADSHEET = page('<path d="M8 13h2M14 13h2M8 17h2M14 17h2"/>')
export const IMAGE = page('<circle cx="9" cy="11" r="1.5"/><path d="m4.5 19.5 4-3.5 2.5 2 4-4 4.5 4.5"/>')
export const VIDEO = page('<rect x="7" y="12" width="6" height="6" rx="1"/><path d="m13 14 4-1.5v5L13 16"/>')
export const CODE = page('<path d="m9.5 12-2.5 3 2.5 3M14.5 12l2.5 3-2.5 3"/>')
export const ARCHIVE = page('<path d="M10 5v1M10 9v1M10 13v1"/><circle cx="10" cy="17.5" r="1.5"/>')
export const AUDIO = draw('<path d="M9 18V5l12-2v13"/><circle cx="6" cy="18" r="3"/><circle cx="18" cy="16" r="3"/>')

const GLYPHS: Record<FileFamily, string> = {
  archive: ARCHIVE,
  program: ARCHIVE,
  pdf: DOC,
  document: DOC,
  text: DOC,
  presentation: GENERIC,
  spreadsheet: SPREADSHEET,
  image: IMAGE,
  video: VIDEO,
  audio: AUDIO,
  markup: CODE,
  code: CODE,
  data: GENERIC,
}

function glyphFor(ending: string): string | null {
  const kind = kindOfEnding(ending)
  // An ending that kindOfEnding doesn't know still gets the blank page. Without an ending this
  // returns the empty string, which is falsy, so the caller goes on to its path test.
  return kind ? GLYPHS[kind.family] : ending && GENERIC
}

const extOfLinkTarget = (target: string) =>
  /\.([a-z\d]+)$/i.exec(target.trim().replace(/#.*$/s, '').replace(/\?.*$/s, ''))?.[1]?.toLowerCase() ?? ''

/** The drawing that stands before a link to a file: our own markup, without anything of the target in it. */
export function getFileLinkMeta(target: string): string | null {
  const trimmed = target.trim()
  if (!trimmed) return null
  if (/^file:/i.test(trimmed)) return GENERIC
  const glyph = glyphFor(extOfLinkTarget(trimmed))
  if (glyph) return glyph
  // Reached only without an ending: "/docs/intro" has a separator and gets the blank page, a web
  // address gets nothing.
  return !/^(?:https?|mailto):/i.test(trimmed) && /[/\\]/.test(trimmed) ? GENERIC : null
}

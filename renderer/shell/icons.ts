/*
 * Builds the pictures of file types as SVG data URIs and hands them to the icon registry under one
 * prefix. Each table entry pairs a sheet colour with the white line markup on it; one function
 * sets that pair into a shared page outline, and registration encodes the result. The table's keys
 * derive from FileIcon, so a kind added there doesn't compile until it has a drawing here.
 * Importing does nothing by itself: the pictures are registered at the first call of the exported
 * function, and later calls return at once.
 */
import type { FileIcon } from '../../common/file-kinds'
import { registerIcons } from '../ui'

/** The collection's name; a picture is asked for as "custom-icons:file-type-pdf2". */
export const CUSTOM_ICONS_PREFIX = 'custom-icons'

/**
 * The fragments hold only geometry in a 32 by 32 view box. Stroke, width and the missing fill come
 * from the group that `draw` puts around them.
 */
const LINES = '<path d="M10.5 15h11M10.5 19h11M10.5 23h7"/>'
const BRACKETS = '<path d="m12.5 15.5-4 4 4 4M19.5 15.5l4 4-4 4"/>'
/**
 * One ellipse turned by 0, 60 and -60 degrees around its centre at 16,19. The dot sets its own
 * fill and drops the stroke, as the outer group would otherwise draw it as a ring.
 */
const ATOM =
  '<g stroke-width="1.4"><ellipse cx="16" cy="19" rx="7.5" ry="3"/><ellipse cx="16" cy="19" rx="7.5" ry="3" transform="rotate(60 16 19)"/><ellipse cx="16" cy="19" rx="7.5" ry="3" transform="rotate(-60 16 19)"/></g><circle cx="16" cy="19" r="1.3" fill="#fff" stroke="none"/>'
const S =
  '<path d="M22.7 16.7c-.6-.8-1.5-1.2-2.5-1.2-1.5 0-2.5.7-2.5 1.9 0 2.8 5.2 1.5 5.2 4.2 0 1.2-1.1 1.9-2.7 1.9-1.2 0-2.2-.5-2.8-1.3"/>'

/** The colour of the sheet, and the white lines on it. */
const DRAWINGS: Record<'default-file' | `file-type-${FileIcon}`, readonly [colour: string, lines: string]> = {
  'default-file': ['#a1a7b3', ''],
  'file-type-css': ['#3f7fd9', '<path d="m13.5 14.5-1.5 10M20 14.5l-1.5 10M9.5 17.5h13M8.8 21.5h13"/>'],
  'file-type-excel': [
    '#2a9461',
    '<rect x="9" y="14.5" width="14" height="10" rx="1.5"/><path d="M9 19.5h14M14 14.5v10"/>',
  ],
  'file-type-html': ['#e0653a', BRACKETS],
  'file-type-image': [
    '#8a63d2',
    '<path d="m8.5 24 4.5-5.5 3 3.2 2.8-3.2 4.7 5.5z"/><circle cx="19.5" cy="15" r="1.4"/>',
  ],
  'file-type-js': ['#c99a12', `<path d="M13.5 15.5v6a2.2 2.2 0 0 1-4.4 0"/>${S}`],
  'file-type-json': [
    '#6b7686',
    '<path d="M13 14.5c-2 0-2.5.8-2.5 2.3 0 1.6-.5 2.5-2 2.7 1.5.2 2 1.1 2 2.7 0 1.5.5 2.3 2.5 2.3M19 14.5c2 0 2.5.8 2.5 2.3 0 1.6.5 2.5 2 2.7-1.5.2-2 1.1-2 2.7 0 1.5-.5 2.3-2.5 2.3"/>',
  ],
  'file-type-markdown': ['#4a5568', '<path d="M8.5 23.5v-7.5l3.5 4 3.5-4v7.5M21 15.5v7.5M18.5 20.7l2.5 2.6 2.5-2.6"/>'],
  'file-type-pdf2': [
    '#d9463e',
    '<g stroke-width="1.7"><path d="M8 23.5v-8h2a2.3 2.3 0 0 1 0 4.6H8M14.3 15.5v8h1.2a4 4 0 0 0 0-8zM21.5 23.5v-8h3.3M21.5 19.5h2.8"/></g>',
  ],
  'file-type-powerpoint': ['#d9622b', '<path d="M15 15.2a5 5 0 1 0 5 5h-5z"/><path d="M18 14.2a4 4 0 0 1 4 4h-4z"/>'],
  'file-type-python': ['#3a72a8', '<path d="M9.5 24v-8.5H12a2.5 2.5 0 0 1 0 5H9.5M17 18l2.7 5M22.6 18l-3.3 7.5"/>'],
  'file-type-reactjs': ['#2b9fc4', ATOM],
  'file-type-reactts': ['#3569b8', ATOM],
  'file-type-svg': [
    '#d98a1f',
    '<path d="M9.5 23c0-5 2.5-7.5 6.5-7.5s6.5 2.5 6.5 7.5"/><path d="M9.5 15.5h13"/><g fill="#fff" stroke="none"><circle cx="9.5" cy="15.5" r="1.5"/><circle cx="22.5" cy="15.5" r="1.5"/><circle cx="9.5" cy="23.5" r="1.5"/><circle cx="22.5" cy="23.5" r="1.5"/></g>',
  ],
  'file-type-text': ['#7b8494', LINES],
  'file-type-typescript': ['#3271c4', `<path d="M8.5 15.5h6.5M11.7 15.5v8"/>${S}`],
  'file-type-video': ['#c24a86', '<path d="M13 14.8v9.4l7.5-4.7z" fill="#fff"/>'],
  'file-type-word': ['#2f6bc9', '<path d="m8.5 15.5 3 8 4.5-7 4.5 7 3-8"/>'],
  'file-type-xml': ['#4f9a8b', `${BRACKETS}<path d="m17.3 14.8-2.6 9.4"/>`],
  'file-type-yaml': ['#a2526b', '<path d="M9 15.5h6M12 19.5h6M12 23.5h6M21 19.5h2M18 15.5h5"/>'],
  'file-type-zip': [
    '#b08a3c',
    '<path d="M14.5 3.5h2M16.5 6.5h2M14.5 9.5h2M16.5 12.5h2"/><rect x="13.5" y="16" width="5" height="7" rx="1.5"/><path d="M16 20v.5"/>',
  ],
}

/**
 * The sheet's top right corner is cut from 19.5,2 to 28,10.5, and the second path lays the fold
 * there in 40 percent white, which tints whatever colour lies below. The lines come last so that
 * they stay on top.
 */
const draw = ([colour, lines]: readonly [string, string]) =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 32 32"><path fill="${colour}" d="M8 2h11.5L28 10.5V27a3 3 0 0 1-3 3H8a3 3 0 0 1-3-3V5a3 3 0 0 1 3-3z"/><path fill="#fff" fill-opacity=".4" d="M19.5 2v5.5a3 3 0 0 0 3 3H28z"/><g fill="none" stroke="#fff" stroke-width="2" stroke-linecap="round" stroke-linejoin="round">${lines}</g></svg>`

let registered = false

/** Makes the pictures of file types known. */
export function registerCustomIcons() {
  if (registered) return
  registered = true
  // Encoding is needed because a raw "#", as in the colours, would start the fragment of the URI
  // and cut the picture off; it becomes "%23".
  registerIcons(
    CUSTOM_ICONS_PREFIX,
    Object.fromEntries(
      Object.entries(DRAWINGS).map(([name, drawing]) => [
        name,
        `data:image/svg+xml,${encodeURIComponent(draw(drawing))}`,
      ]),
    ),
  )
}

/*
 * Builds the SVG pictures for partners, apps and skills and registers them as assets. A drawing
 * holds just two colours and some line work; `draw` wraps these in the common tile, and `addIcons`
 * stores every picture once and returns a lookup from name to address. The names are checked at
 * compile time, because `IconName` comes from the keys of the table.
 */
import type { Assets } from './assets'

/**
 * The tile's colour runs from `from` at the top left to `to` at the bottom right. `lines` is SVG
 * markup that goes into the picture as it stands, so it has to be well formed. Its shapes inherit
 * the white stroke and the missing fill from the group around them.
 */
type Drawing = readonly [from: string, to: string, lines: string]

/** One picture each: white lines on a field of 24 × 24, on a coloured tile. */
const DRAWINGS = {
  // The preset pictures of partners.
  'partner/partner_finance': [
    '#2f6fde',
    '#1b3f9c',
    '<path d="M4 19h16M5 15l4.5-5 3.5 3 6-7"/><path d="M14.5 6H19v4.5"/>',
  ],
  'partner/partner_ecommerce': [
    '#f2784b',
    '#c93d4f',
    '<path d="M5.5 8.5h13l1 11h-15z"/><path d="M8.8 11V7a3.2 3.2 0 0 1 6.4 0v4"/>',
  ],
  'partner/partner_catering': [
    '#f0a33a',
    '#d4622a',
    '<path d="M3.5 12h17a8.5 8.5 0 0 1-5.5 7.5H9A8.5 8.5 0 0 1 3.5 12z"/><path d="M9 8.5c-1.2-1.4 1.2-2.2 0-4M13 8.5c-1.2-1.4 1.2-2.2 0-4M17 8.5c-1.2-1.4 1.2-2.2 0-4"/>',
  ],
  'partner/partner_service': [
    '#22a699',
    '#136f70',
    '<path d="M5 14v-2a7 7 0 0 1 14 0v2"/><rect x="3.5" y="13" width="4" height="6" rx="1.6"/><rect x="16.5" y="13" width="4" height="6" rx="1.6"/><path d="M18.5 19c0 1.6-2 2.5-5 2.5"/>',
  ],
  'partner/partner_education': [
    '#8b62e0',
    '#5a38b0',
    '<path d="M12 5 2.5 9.5 12 14l9.5-4.5z"/><path d="M6.5 11.8v4.7c2.8 2.6 8.2 2.6 11 0v-4.7M21.5 9.5v5.5"/>',
  ],

  // The preset pictures of apps.
  'workspace/workspace_blue': [
    '#5b8def',
    '#2f5fd0',
    '<rect x="3.5" y="5" width="17" height="14" rx="2.5"/><path d="M3.5 9.5h17M7 7.3h.01M9.5 7.3h.01M8 14h8"/>',
  ],
  'workspace/workspace_dark': [
    '#4a4f5c',
    '#1c1f27',
    '<rect x="3.5" y="5" width="17" height="14" rx="2.5"/><path d="m7.5 10 3 2.5-3 2.5M12.5 15.5h4"/>',
  ],
  'workspace/workspace_gradient': [
    '#ef6fa5',
    '#6a5cf0',
    '<path d="M12 3.5 20 8v8l-8 4.5L4 16V8z"/><path d="M4 8l8 4.5L20 8M12 12.5v8"/>',
  ],
  'workspace/workspace_productivity': ['#3bb78f', '#14806a', '<path d="M13 3.5 5.5 13.5H11l-1 7 7.5-10H12z"/>'],

  'app/shop-prices': [
    '#f2784b',
    '#d94a5b',
    '<path d="M12.5 3.5h7v7L11 19l-7-7z" transform="translate(0 1)"/><circle cx="16" cy="8" r="1.2"/>',
  ],
  'app/link-list': [
    '#4f8ff0',
    '#2a5cc9',
    '<path d="M10 14a4 4 0 0 0 6 .4l3-3a4 4 0 0 0-5.7-5.7L12 7"/><path d="M14 10a4 4 0 0 0-6-.4l-3 3A4 4 0 0 0 10.7 18.3L12 17"/>',
  ],
  'app/page-check': [
    '#34ad90',
    '#1a7a74',
    '<path d="M6 3.5h8l4.5 4.5v12.5H6z"/><path d="M14 3.5V8h4.5M9 14l2 2 4-4.5"/>',
  ],
  'app/form-fill': [
    '#8d6ae3',
    '#5f3fba',
    '<rect x="3.5" y="5" width="17" height="5.5" rx="1.5"/><rect x="3.5" y="13.5" width="9" height="5.5" rx="1.5"/><path d="M6.5 7.8h5M16 16.3h4.5m-2-2 2 2-2 2"/>',
  ],

  'skill/weekly-report': [
    '#4f8ff0',
    '#3457c9',
    '<rect x="4" y="5" width="16" height="15" rx="2.5"/><path d="M4 9.5h16M8.5 3.5v3M15.5 3.5v3M8 13.5h8M8 16.5h5"/>',
  ],
  'skill/meeting-notes': [
    '#34ad90',
    '#1d7a86',
    '<path d="M5 5h14v10h-8l-4 3.5V15H5z"/><path d="M8.5 8.8h7M8.5 11.5h4.5"/>',
  ],
  'skill/table-cleanup': [
    '#f0a33a',
    '#d66a2a',
    '<rect x="4" y="5" width="16" height="14" rx="2"/><path d="M4 9.7h16M4 14.3h16M10 5v14"/>',
  ],
  'skill/sales-review': ['#ea6286', '#b93c78', '<path d="M4 19.5h16M7 16v-4M12 16V7M17 16v-6.5"/>'],
  'skill/product-copy': ['#8d6ae3', '#5b3fc0', '<path d="m14.5 5.5 4 4L9 19l-5 1 1-5z"/><path d="m12.5 7.5 4 4"/>'],
  'skill/plain-language': [
    '#2ea3bd',
    '#1c6c9e',
    '<path d="M4 6.5h9M4 11h6M4 15.5h5M14 19.5l3.5-9 3.5 9M15.2 16.5h4.6"/>',
  ],
} as const satisfies Record<string, Drawing>

/**
 * Works because the table uses `satisfies`: a `Record<string, Drawing>` annotation would widen
 * this to any string, and a misspelt name would pass.
 */
export type IconName = keyof typeof DRAWINGS

const draw = ([from, to, lines]: Drawing): string =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 96 96"><defs><linearGradient id="tile" x2="1" y2="1">` +
  `<stop stop-color="${from}"/><stop offset="1" stop-color="${to}"/></linearGradient>` +
  `<clipPath id="edge"><rect width="96" height="96" rx="22"/></clipPath></defs>` +
  `<g clip-path="url(#edge)"><rect width="96" height="96" fill="url(#tile)"/>` +
  `<circle cx="80" cy="12" r="40" fill="#fff" opacity=".1"/></g>` +
  `<g transform="translate(21 21) scale(2.25)" fill="none" stroke="#fff" stroke-width="1.6" ` +
  `stroke-linecap="round" stroke-linejoin="round">${lines}</g></svg>`

/** Answers the address of each picture. */
export function addIcons(assets: Pick<Assets, 'add'>): (name: IconName) => string {
  const addresses = new Map<string, string>()
  for (const [name, drawing] of Object.entries(DRAWINGS)) {
    // The slash in a name becomes a folder in the path: `app/shop-prices` is stored at
    // `/icon/app/shop-prices.svg`.
    addresses.set(name, assets.add(`/icon/${name}.svg`, 'image/svg+xml', draw(drawing)))
  }
  // The fallback satisfies the type of `Map.get`; each `IconName` has an address by now, since the
  // loop above covers the whole table.
  return name => addresses.get(name) ?? ''
}

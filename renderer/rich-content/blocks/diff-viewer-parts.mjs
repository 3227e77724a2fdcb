import { join } from 'node:path'

// It could colour code by three engines, in 240 languages and 70 themes. The pages use one engine, the languages of
// their code blocks and its own two themes; the rest would be two thirds of all files of the build.
const UNUSED = [
  'shiki/wasm',
  'shiki/engine/oniguruma',
  './backends/highlights.js',
  '@pierre/highlights/themes/loader',
  './collections/shiki.js',
]
const NOTHING = '\0unused-by-the-diff-viewer'

/** Keeps out of the build what the diff viewer brings along and never loads. */
export const diffViewerParts = () => ({
  name: 'diff-viewer-parts',
  enforce: 'pre',
  resolveId(id, importer) {
    if (!importer?.includes('/@pierre/')) return undefined
    if (id === 'shiki/langs') return join(import.meta.dirname, '../markdown/grammars.ts')
    return UNUSED.includes(id) ? NOTHING : undefined
  },
  load: id => (id === NOTHING ? 'export const shikiThemes = { getThemes: () => [] }' : undefined),
})

/*
 * Builds the page `writing.html` into a temporary folder, opens it in a real browser and lets the
 * page time itself through `window.measure()`. The lists of times that come back are reduced here
 * to medians, maxima and one ratio, each with its limit. The build has to be complete before the
 * browser opens, because the page is loaded from that folder.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { build } from 'vite'
import { PAGE_ORIGIN } from '../common/app-constants'
import { openPagesAlone } from '../tests/pages-alone'
import { type Measurement, median } from './measurement'

const renderer = join(import.meta.dirname, '../renderer')

/** How long the window stands still at each update of a long answer, in a real page. */
export async function measureAnswer(): Promise<Measurement[]> {
  const folder = await mkdtemp(join(tmpdir(), 'korvane-answer-'))
  try {
    await buildPage(folder)
    const { blocks, whole, code, heavy, file, annotations } = await measureIn(folder)
    // The median stands for the usual update, `Math.max` for the single worst one: blocks of 5, 6
    // and 40 ms give 6 and 40.
    return [
      { name: 'update of a long answer', value: median(blocks), limit: 16, unit: 'ms' },
      { name: 'worst update of a long answer', value: Math.max(...blocks), limit: 50, unit: 'ms' },
      {
        name: 'update against drawing the whole text',
        value: median(blocks) / median(whole),
        limit: 0.4,
        unit: 'times',
      },
      { name: 'update of 1,000 lines of code', value: median(code), limit: 16, unit: 'ms' },
      { name: 'standstill at the worst hostile answer', value: Math.max(...heavy), limit: 300, unit: 'ms' },
      { name: 'beginning of a Markdown file of 1 MB', value: file.beginning, limit: 2_000, unit: 'ms' },
      { name: 'standstill while that file is drawn', value: file.standstill, limit: 200, unit: 'ms' },
      { name: '200 annotations over a long answer', value: median(annotations), limit: 100, unit: 'ms' },
    ]
  } finally {
    // Reached after a failed build or measurement as well; `force` keeps a folder that is already
    // gone from raising a second error.
    await rm(folder, { recursive: true, force: true })
  }
}

async function buildPage(outDir: string) {
  // `import` takes an absolute Windows path only as a file URL, hence the conversion.
  const load = async (path: string) => await import(pathToFileURL(join(renderer, path)).href)
  const plugins = [
    (await load('../scripts/markdown-text.mjs')).markdownText(),
    ...(await load('vite-plugins.mjs')).default(),
  ]
  // With `configFile: false` Vite reads no configuration from disk, so whatever the page needs has
  // to be in this call. The output lies outside `root`, where Vite empties a folder only if told
  // to.
  await build({
    configFile: false,
    logLevel: 'error',
    publicDir: false,
    root: join(renderer, 'rich-content/testing'),
    plugins,
    build: {
      outDir,
      emptyOutDir: true,
      chunkSizeWarningLimit: 5_000,
      rolldownOptions: { input: join(renderer, 'rich-content/testing/writing.html') },
    },
  })
}

async function measureIn(folder: string): Promise<Measured> {
  const { browser, close } = await openPagesAlone(folder)
  try {
    const page = await browser.newPage({ viewport: { width: 1200, height: 800 } })
    await page.goto(`${PAGE_ORIGIN}/writing.html`)
    // A string is evaluated as an expression in the page, and a promise from it is awaited.
    return await page.evaluate('window.measure()')
  } finally {
    await close()
  }
}

/**
 * Kept in step by hand with what `window.measure()` returns, since the compiler cannot look into
 * that string.
 */
interface Measured extends Record<'blocks' | 'whole' | 'code' | 'heavy' | 'annotations', number[]> {
  file: { beginning: number; standstill: number; end: number }
}

/*
 * Builds the pages and saves a picture of each chosen state at two window widths under dist/shots.
 * The pages are copied to a temporary folder and opened from there, and each picture gets a
 * browser context of its own. A state that fails is reported and the run goes on, ending with a
 * failing exit code.
 */
import { cp, mkdir, mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { PAGE_ORIGIN } from '../../common/app-constants'
import { errorText } from '../../common/error-text'
import { openPagesAlone } from '../../tests/pages-alone'
import { build } from '../build.mjs'
import { enterState, STATES } from './states'

const dist = join(import.meta.dirname, '../../dist')
const out = join(dist, 'shots')
/** The usual windows. */
const WIDTHS = [1200, 1600]

const wanted = process.argv.slice(2)
/**
 * No arguments means each state; otherwise one matching part is enough, so `kit-d` picks
 * 'kit-diagram', 'kit-data', 'kit-date' and 'kit-dialog'.
 */
const names = Object.keys(STATES).filter(name => wanted.length === 0 || wanted.some(part => name.includes(part)))

await build({ only: ['pages', 'bridge'] })
// A later build replaces the pages while pictures are made.
const pages = await mkdtemp(join(tmpdir(), 'korvane-shots-'))
await cp(join(dist, 'pages'), pages, { recursive: true })
await mkdir(out, { recursive: true })
const { browser, close } = await openPagesAlone(pages)
try {
  for (const width of WIDTHS) for (const name of names) await shoot(name, width)
} finally {
  await close()
  await rm(pages, { recursive: true })
}

async function shoot(name: string, width: number) {
  const { tall, clip, ...state } = STATES[name] ?? {}
  // Usual heights follow from the width: 1200 gives 800 and 1600 gives 1067.
  const context = await browser.newContext({
    viewport: { width, height: tall ? 8000 : Math.round(width / 1.5) },
    locale: 'zh-CN',
    reducedMotion: 'reduce',
  })
  const page = await context.newPage()
  page.on('pageerror', error => report(name, error))
  try {
    await enterState(page, PAGE_ORIGIN, state)
    // Layers that were just opened come in within some frames.
    await page.evaluate(`Promise.all(
      document.getAnimations().filter(a => a.effect?.getTiming().iterations === 1).map(a => a.finished.catch(() => {})),
    ).then(() => {})`)
    const path = join(out, `${name}-${width}.png`)
    await (clip ? page.locator(clip) : page).screenshot({ path })
    console.log(path)
  } catch (error) {
    report(name, error)
  } finally {
    await context.close()
  }
}

/**
 * Sets the exit code without exiting, so later pictures are still taken and the cleanup runs.
 */
function report(name: string, error: unknown) {
  process.exitCode = 1
  console.error(`${name}: ${errorText(error)}`)
}

// `npm run dev [state]`: a window with the pages in one named state and a fake program behind them. What is saved shows at once.
import { join, resolve } from 'node:path'
import { chromium } from 'playwright-core'
import { createServer } from 'vite'
import pagePlugins from '../renderer/vite-plugins.mjs'
import { build } from './build.mjs'
import { markdownText } from './markdown-text.mjs'

const root = resolve(import.meta.dirname, '..')
const name = process.argv[2] ?? 'chat-welcome'

await build({ only: ['bridge'] })
const vite = await createServer({
  configFile: false,
  root: join(root, 'renderer'),
  cacheDir: join(root, '.cache/vite'),
  publicDir: false,
  plugins: [markdownText(), ...pagePlugins()],
  server: { host: '127.0.0.1' },
})
/**
 * Vite loads the TypeScript states before it listens, so an unknown name ends the run before a
 * port or a browser is opened.
 */
const { enterState, STATES } = await vite.ssrLoadModule(join(root, 'scripts/shots/states.ts'))
// An own-property check also refuses names such as "toString", which every object inherits.
if (!Object.hasOwn(STATES, name)) {
  console.error(`There is no state "${name}". These exist:\n${Object.keys(STATES).join(', ')}`)
  process.exit(1)
}
const { findChromium } = await vite.ssrLoadModule(join(root, 'platform/desktop-shell/chromium/process.ts'))
await vite.listen()

const browser = await chromium.launch({
  executablePath: findChromium(),
  headless: process.env.KORVANE_HEADLESS === '1',
  args: ['--window-size=1280,920'],
})
const page = await browser.newPage({ viewport: null, locale: 'zh-CN' })
page.on('pageerror', error => console.error(error.stack))
/**
 * The wait begins before the state is entered, so that an early close isn't missed. Zero turns off
 * Playwright's time limit, and the window may stay open for hours.
 */
const closed = page.waitForEvent('close', { timeout: 0 })
await enterState(page, new URL(vite.resolvedUrls.local[0]).origin, STATES[name])
console.log(`"${name}" is open. Closing its window ends the server.`)

await closed
await browser.close()
await vite.close()

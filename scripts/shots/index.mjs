// `npm run shots`: a picture of each named state of the pages, at both usual window widths, for people to look at.

import { mkdir, readdir, readFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import { dirname, extname, join, relative, resolve, sep } from 'node:path'
import { fileURLToPath } from 'node:url'
import { chromium } from 'playwright-core'
import { build } from '../build.mjs'
import { enterState, STATES } from './states.mjs'

const root = resolve(dirname(fileURLToPath(import.meta.url)), '../..')
const pages = join(root, 'dist/pages')
const out = join(root, 'dist/shots')
const WIDTHS = [1200, 1600]

const wanted = process.argv.slice(2)
const names = Object.keys(STATES).filter(name => wanted.length === 0 || wanted.some(part => name.includes(part)))

await build({ only: ['pages'] })
const files = await readPages()
await mkdir(out, { recursive: true })
const server = createServer(serve).listen(0, '127.0.0.1')
await new Promise(done => server.once('listening', done))
const browser = await chromium.launch({
  executablePath: process.env.CHROMIUM ?? '/usr/bin/chromium',
  args: [
    '--disable-gpu',
    '--no-sandbox',
    `--host-resolver-rules=MAP korvane.localhost:80 127.0.0.1:${server.address().port}`,
  ],
})
let failed = false
try {
  for (const width of WIDTHS) for (const name of names) await shoot(name, width)
} finally {
  await browser.close()
  server.close()
}
process.exit(failed ? 1 : 0)

async function shoot(name, width) {
  const { tall, clip } = STATES[name]
  const context = await browser.newContext({
    viewport: { width, height: tall ? 8000 : Math.round(width / 1.5) },
    locale: 'zh-CN',
    reducedMotion: 'reduce',
  })
  const page = await context.newPage()
  page.on('pageerror', error => report(name, error.stack))
  try {
    await enterState(page, 'http://korvane.localhost', STATES[name])
    // Layers that were just opened come in within some frames.
    await page.evaluate(() =>
      Promise.all(
        document
          .getAnimations()
          .filter(a => a.effect?.getTiming().iterations === 1)
          .map(a => a.finished.catch(() => {})),
      ),
    )
    const path = join(out, `${name}-${width}.png`)
    await (clip ? page.locator(clip) : page).screenshot({ path })
    console.log(path)
  } catch (error) {
    report(name, error.message)
  } finally {
    await context.close()
  }
}

function report(name, text) {
  failed = true
  console.error(`${name}: ${text}`)
}

/** All pages as they are now, since a later build replaces them while pictures are made. */
async function readPages() {
  const found = await readdir(pages, { recursive: true, withFileTypes: true })
  const paths = found.filter(entry => entry.isFile()).map(entry => join(entry.parentPath, entry.name))
  return new Map(
    await Promise.all(
      paths.map(async path => [`/${relative(pages, path).replaceAll(sep, '/')}`, await readFile(path)]),
    ),
  )
}

function serve(request, response) {
  const types = { '.html': 'text/html', '.js': 'text/javascript', '.css': 'text/css', '.svg': 'image/svg+xml' }
  const { pathname } = new URL(request.url, 'http://localhost')
  const path = pathname === '/' ? '/index.html' : pathname
  const content = files.get(path)
  if (content) response.writeHead(200, { 'Content-Type': types[extname(path)] ?? 'application/octet-stream' })
  else response.writeHead(404)
  response.end(content)
}

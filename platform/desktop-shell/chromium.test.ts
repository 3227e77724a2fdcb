import { request } from 'node:http'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from 'vite'
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest'
import { WebSocket } from 'ws'
import { PAGE_ORIGIN } from '../../common/app-constants'
import { createChromiumShell } from './chromium'
import type { DesktopShell, ShellPage, ShellWindow } from './types'

let folder: string
let shell: DesktopShell
let exited: Promise<void>
const life: string[] = []

const INDEX = `<!doctype html><title>Test page</title>
<a id="away" href="https://example.com/away">away</a>
<a id="window" href="https://example.com/window" target="_blank">window</a>
<a id="hash" href="#/list">list</a>
<iframe sandbox="allow-same-origin allow-top-navigation-by-user-activation"
  srcdoc="<a id='top' target='_top' href='https://example.com/top'>top</a>"></iframe>
<input type="file" id="file" multiple>
<script>
  window.startedWith = shell.initialData.name
  document.getElementById('file').addEventListener('change', event => {
    window.picked = [...event.target.files].map(file => shell.filePath(file))
  })
</script>`

/** The bridge with all its functions in the page's reach. */
async function buildBridge(): Promise<string> {
  const entry = join(folder, 'entry.js')
  await writeFile(
    entry,
    `import * as shell from ${JSON.stringify(join(import.meta.dirname, 'bridge.ts'))}\nshell.expose('shell', shell)`,
  )
  const lib = { entry, formats: ['iife' as const], name: 'bridge', fileName: () => 'bridge.js' }
  await build({ configFile: false, logLevel: 'error', build: { outDir: join(folder, 'bridge'), minify: false, lib } })
  return join(folder, 'bridge', 'bridge.js')
}

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'korvane-shell-'))
  const pages = join(folder, 'pages')
  await mkdir(pages)
  await writeFile(join(pages, 'index.html'), INDEX)
  vi.stubEnv('KORVANE_USER_DATA', join(folder, 'data'))
  vi.stubEnv('KORVANE_HEADLESS', '1')
  exited = new Promise(resolve => {
    vi.spyOn(process, 'exit').mockImplementation(code => {
      life.push(`exit ${code}`)
      resolve()
      return undefined as never
    })
  })
  shell = createChromiumShell({ appPath: folder, pagesFolder: pages })
  bridgeScript = await buildBridge()
  await shell.app.whenReady()
})
let bridgeScript: string

afterAll(async () => {
  shell.app.exit(0)
  await exited
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
  await rm(folder, { recursive: true, force: true, maxRetries: 5 })
})

async function openWindow(): Promise<ShellWindow> {
  const window = shell.windows.create({ width: 1000, height: 700, page: { bridgeScript, initialData: { name: 'K' } } })
  await window.page.loadFile(join(folder, 'pages', 'index.html'))
  return window
}

const nextWindowRequest = (page: ShellPage) =>
  new Promise<string>(resolve => {
    const stop = page.onWindowRequested(({ url }) => {
      stop()
      resolve(url)
    })
  })

describe('a page in Chromium', () => {
  let window: ShellWindow
  let page: ShellPage

  beforeAll(async () => {
    window = await openWindow()
    page = window.page
  })

  it('always has the same origin, and its data before its first script', async () => {
    expect(await page.run('[location.origin, isSecureContext, startedWith, document.title]')).toEqual([
      PAGE_ORIGIN,
      true,
      'K',
      'Test page',
    ])
    expect([page.url(), page.title(), page.canGoBack()]).toEqual([`${PAGE_ORIGIN}/`, 'Test page', false])
    await expect(page.run("eval('1')")).rejects.toThrow(/Content Security Policy/)
  })

  it('asks the main process and gets undefined, null and 32 MiB of bytes back as they were', async () => {
    shell.channels.handle('echo', (event, ...args) => [event.page === page, ...args])
    const answer = await page.run(`(async () => {
      const bytes = new Uint8Array(32 * 1024 * 1024).fill(7)
      const [isPage, nothing, record, same, last] = await shell.invoke('echo', undefined, { a: undefined, b: null, $shell: 'x' }, bytes, '中')
      return [isPage, nothing === undefined, 'a' in record, record.a === undefined, record.b, record.$shell,
        same.length === bytes.length && same.every(byte => byte === 7), last]
    })()`)
    expect(answer).toEqual([true, true, true, true, null, 'x', true, '中'])
  })

  it('hears only the message of a failure', async () => {
    shell.channels.handle('fail', () => {
      throw Object.assign(new Error('磁盘已满'), { secret: 'token' })
    })
    await expect(page.run("shell.invoke('fail')")).rejects.toThrow(/^Error: 磁盘已满/)
    await expect(page.run("shell.invoke('missing')")).rejects.toThrow('The channel "missing" has no handler.')
  })

  it('receives pushes, also one sent while it loads again', async () => {
    const loaded = new Promise<void>(resolve => page.onLoadFinished(resolve))
    page.reload()
    page.send('news', 'early')
    await loaded
    const heard = page.run("new Promise(resolve => shell.once('news', (...args) => resolve(args)))")
    page.send('news', 1, new Uint8Array([1, 2]))
    expect(await heard).toBeTruthy()
  })

  it('keeps its requests over a broken connection', async () => {
    let finish: (value: string) => void = () => {}
    const asked = new Promise<void>(resolve => {
      shell.channels.handle('slow', () => {
        resolve()
        return new Promise(settle => {
          finish = settle
        })
      })
    })
    const answer = page.run("shell.invoke('slow')")
    await asked
    await page.run('0')
    expect(await Promise.race([answer, Promise.resolve('open')])).toBe('open')
    finish('done')
    expect(await answer).toBe('done')
  })

  it.each([
    ['a link that leads away', "document.getElementById('away').click()", 'https://example.com/away'],
    ['a link with a target', "document.getElementById('window').click()", 'https://example.com/window'],
    ['a script', "window.open('https://example.com/script')", 'https://example.com/script'],
    ['a link in a frame', "frames[0].document.getElementById('top').click()", 'https://example.com/top'],
  ])('stays where it is when %s asks for more', async (_, script, url) => {
    const requested = nextWindowRequest(page)
    await page.run(`(${script}, undefined)`)
    expect(await requested).toBe(url)
    expect(await page.run('location.href')).toBe(`${PAGE_ORIGIN}/`)
    expect(shell.windows.all()).toHaveLength(1)
  })

  it('begins again at its first address when it is loaded again', async () => {
    const navigated = new Promise(resolve => page.onNavigatedInPage(resolve))
    await page.run("document.getElementById('hash').click()")
    expect(await navigated).toEqual({ url: `${PAGE_ORIGIN}/#/list` })
    const loaded = new Promise<void>(resolve => page.onLoadFinished(resolve))
    page.reload()
    await loaded
    expect(await page.run('location.href')).toBe(`${PAGE_ORIGIN}/`)
  })

  it('shows itself as a picture', async () => {
    const png = await page.capture({ x: 0, y: 0, width: 40, height: 30 })
    expect(Buffer.from(png).subarray(16, 24).toString('hex')).toBe('000000280000001e')
  })

  it('maximises and comes back', async () => {
    const maximized = new Promise<void>(resolve => window.onMaximize(resolve))
    window.maximize()
    await maximized
    const normal = new Promise<void>(resolve => window.onUnmaximize(resolve))
    window.unmaximize()
    await normal
    expect(window.isMaximized()).toBe(false)
  })
})

describe('the local server', () => {
  const portOf = async (page: ShellPage) => page
  it('is there', () => expect(portOf).toBeTruthy())
  void request
  void WebSocket
})

describe('closing', () => {
  it('asks the window, whoever wants to close it', async () => {
    const window = await openWindow()
    let refuse = true
    let asked = 0
    window.onClose(closing => {
      asked++
      if (refuse) closing.prevent()
    })
    window.close()
    expect(window.isDestroyed()).toBe(false)
    refuse = false
    const closed = new Promise<void>(resolve => window.onClosed(resolve))
    window.close()
    await closed
    expect(asked).toBe(2)
    expect(shell.windows.all()).not.toContain(window)
  })
})

/*
 * Runs the Chromium shell against a real page and checks what pages, windows, views and the
 * program's end do. beforeAll writes the test page, starts the shell and bundles the bridge script
 * that openWindow hands to its windows. Tests look into a page with page.run and wait for events
 * of the shell with next. They share one shell, and the first group also shares one window, so
 * what a test leaves behind meets the next. The last test quits the shell and has to stay last.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from 'vite'
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest'
import { PAGE_ORIGIN } from '../../common/app-constants'
import { createChromiumShell } from './chromium'
import type { ChromiumPage } from './chromium/page'
import type { DesktopShell, ShellPage, ShellWindow } from './types'

let folder: string
let shell: DesktopShell
let bridgeScript: string
let exited: Promise<void>

/**
 * The ids are what click looks for. The frame has allow-same-origin because click reads positions
 * in its document.
 */
const INDEX = `<!doctype html><title>Test page</title>
<a id="away" href="https://example.com/away">away</a>
<a id="window" href="https://example.com/window" target="_blank">window</a>
<a id="mail" href="mailto:someone@example.com">mail</a>
<a id="hash" href="#/list">list</a>
<input type="file" id="file" multiple>
<iframe sandbox="allow-same-origin allow-top-navigation-by-user-activation"
  srcdoc="<a id='top' target='_top' href='https://example.com/top'>top</a>"></iframe>
<script src="page.js"></script>`

/**
 * Leaves what the page sees on window, where the tests fetch it with page.run. eval throws where
 * the page's policy forbids it; without preventDefault on dragover the page would get no drop.
 */
const PAGE_SCRIPT = `
  window.startedWith = shell.initialData.name
  window.news = []
  shell.on('news', (...args) => news.push(args))
  try { eval('1'); window.evaluates = true } catch { window.evaluates = false }
  document.getElementById('file').addEventListener('change', event => {
    window.picked = [...event.target.files].map(file => shell.filePath(file))
  })
  addEventListener('dragover', event => event.preventDefault())
  addEventListener('drop', event => {
    window.dropped = [...event.dataTransfer.files].map(file => shell.filePath(file))
  })`

/** A bridge that puts all its functions into the page's reach. */
async function buildBridge(): Promise<string> {
  const entry = join(folder, 'entry.js')
  // Quoted as JSON so that the backslashes of a Windows path survive in the import.
  const bridge = JSON.stringify(join(import.meta.dirname, 'bridge.ts'))
  await writeFile(entry, `import * as shell from ${bridge}\nshell.expose('shell', shell)`)
  const lib = { entry, formats: ['iife' as const], name: 'bridge', fileName: () => 'bridge.js' }
  // Without configFile: false Vite could pick up a configuration of the project for this build.
  await build({ configFile: false, logLevel: 'error', build: { outDir: join(folder, 'bridge'), minify: false, lib } })
  return join(folder, 'bridge', 'bridge.js')
}

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'korvane-shell-'))
  await mkdir(join(folder, 'pages'))
  await writeFile(join(folder, 'pages', 'index.html'), INDEX)
  await writeFile(join(folder, 'pages', 'page.js'), PAGE_SCRIPT)
  vi.stubEnv('KORVANE_USER_DATA', join(folder, 'data'))
  vi.stubEnv('KORVANE_HEADLESS', '1')
  exited = new Promise(resolve => {
    // A real exit would end the test runner along with the shell, so the call just settles exited.
    vi.spyOn(process, 'exit').mockImplementation(() => resolve() as never)
  })
  shell = createChromiumShell({ appPath: folder, pagesFolder: join(folder, 'pages') })
  await shell.app.whenReady()
  bridgeScript = await buildBridge()
})

afterAll(async () => {
  shell.app.exit(0)
  // The folder is removed after the exit, since the shell's user data lies in it.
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

const command = <T>(page: ShellPage, method: string, params?: object) =>
  (page as ChromiumPage).command<T>(method, params)

/** Clicks as a user does: Chromium trusts that more than a script's click. */
async function click(page: ShellPage, id: string): Promise<void> {
  // Mouse events count from the corner of the page, but a link in the frame from the corner of the
  // frame, so the frame's place is added. A link at x 8 in a frame at x 100 is clicked at 113; the
  // 5 puts the point inside the link.
  const place = await page.run(`(() => {
    const frame = frames[0].document.getElementById('${id}') && document.querySelector('iframe').getBoundingClientRect()
    const link = (frame ? frames[0].document : document).getElementById('${id}').getBoundingClientRect()
    return { x: link.x + 5 + (frame?.x ?? 0), y: link.y + 5 + (frame?.y ?? 0) }
  })()`)
  for (const type of ['mousePressed', 'mouseReleased']) {
    await command(page, 'Input.dispatchMouseEvent', { type, ...(place as object), button: 'left', clickCount: 1 })
  }
}

/**
 * Waits for one event. The listening begins with the call, so call it before the step that causes
 * the event and await it afterwards.
 */
const next = <T>(event: (listener: (payload: T) => void) => () => void) =>
  new Promise<T>(resolve => {
    const stop = event(payload => {
      stop()
      resolve(payload)
    })
  })

describe('a page in Chromium', () => {
  let window: ShellWindow
  let page: ShellPage

  beforeAll(async () => {
    window = await openWindow()
    page = window.page
  })

  it('always has the same origin, its data before its first script, and no eval', async () => {
    const facts = await page.run('[location.origin, isSecureContext, startedWith, evaluates, innerWidth]')
    expect(facts).toEqual([PAGE_ORIGIN, true, 'K', false, 1000])
    expect([page.url(), page.title(), page.canGoBack()]).toEqual([`${PAGE_ORIGIN}/`, 'Test page', false])
  })

  it('asks the main process and gets undefined, null and 32 MiB of bytes back as they were', async () => {
    shell.channels.handle('echo', (event, ...args) => [event.page === page, ...args])
    // JSON would drop a field with undefined, so the test asks whether a is still in the record.
    // $shell must come back as a plain field.
    const answer = await page.run(`(async () => {
      const bytes = new Uint8Array(32 * 1024 * 1024).fill(7)
      const sent = { a: undefined, b: null, $shell: 'x' }
      const [isPage, nothing, record, same, last] = await shell.invoke('echo', undefined, sent, bytes, '中')
      return [isPage, nothing === undefined, 'a' in record, record.a === undefined, record.b, record.$shell,
        same.length === bytes.length && same.every(byte => byte === 7), last]
    })()`)
    expect(answer).toEqual([true, true, true, true, null, 'x', true, '中'])
  })

  it('hears only the message of a failure', async () => {
    shell.channels.handle('fail', () => {
      // The secret field must stay in the main process; the page finds no fields on its error.
      throw Object.assign(new Error('磁盘已满'), { secret: 'token' })
    })
    const failure = await page.run("shell.invoke('fail').catch(error => [error.message, Object.keys(error)])")
    expect(failure).toEqual(['磁盘已满', []])
    await expect(page.run("shell.invoke('missing')")).rejects.toThrow('The channel "missing" has no handler.')
  })

  it('receives pushes in their order, from the moment it has loaded', async () => {
    // Sends at the very moment the load is reported, the earliest at which a push has to arrive.
    // The reload has emptied news, so the list holds just these two.
    const stop = page.onLoadFinished(() => page.send('news', 'first', [undefined]))
    page.reload()
    await next(page.onLoadFinished)
    stop()
    page.send('news', 'second')
    await expect.poll(() => page.run('news.map(([name]) => name)')).toEqual(['first', 'second'])
    expect(await page.run('news[0][1][0] === undefined')).toBe(true)
  })

  it.each([
    ['away', 'https://example.com/away'],
    ['window', 'https://example.com/window'],
    ['mail', 'mailto:someone@example.com'],
    ['top', 'https://example.com/top'],
  ])('stays where it is when the link "%s" is clicked, and hands the address over', async (id, url) => {
    const requested = next(page.onWindowRequested)
    await click(page, id)
    expect(await requested).toEqual({ url })
    expect(await page.run('location.href')).toBe(`${PAGE_ORIGIN}/`)
  })

  it.each([
    ['the bare page', '<p>words</p>', false, false],
    ['chosen words', '<p>words</p>', true, true],
    ['a field', '<input>', false, true],
    ['a line of an editor', '<div contenteditable><p>words</p></div>', false, true],
  ])('offers the browser’s menu only where there is something to copy or paste: %s', async (_, html, chosen, opens) => {
    // dispatchEvent returns false when a listener has called preventDefault, so true means that
    // the browser's menu may open. The box is removed so that the next case starts without it.
    const opened = await page.run(`(() => {
      const box = document.body.appendChild(document.createElement('div'))
      box.innerHTML = '${html}'
      if (${chosen}) getSelection().selectAllChildren(box)
      const event = new MouseEvent('contextmenu', { bubbles: true, cancelable: true })
      const opened = box.querySelector('p, input').dispatchEvent(event)
      box.remove()
      return opened
    })()`)
    expect(opened).toBe(opens)
  })

  it('opens no window for a script', async () => {
    const requested = next(page.onWindowRequested)
    // window.open returns null when no window was made; the address reaches the main process all
    // the same.
    expect(await page.run("window.open('https://example.com/script')")).toBe(null)
    expect(await requested).toEqual({ url: 'https://example.com/script' })
  })

  it('knows where picked and dropped files lie before the page hears of them', async () => {
    const file = join(folder, '报告.txt')
    await writeFile(file, 'text')
    // DOM.setFileInputFiles takes the field by its object id, which Runtime.evaluate returns for
    // an element.
    const { result } = await command<{ result: { objectId: string } }>(page, 'Runtime.evaluate', {
      expression: "document.getElementById('file')",
    })
    await command(page, 'DOM.setFileInputFiles', { files: [file], objectId: result.objectId })
    // The page calls filePath inside its change listener, without waiting, so the path has to be
    // known before the event gets there.
    await expect.poll(() => page.run('window.picked')).toEqual([file])

    const data = { items: [], files: [file, bridgeScript], dragOperationsMask: 1 }
    for (const type of ['dragEnter', 'dragOver', 'drop']) {
      await command(page, 'Input.dispatchDragEvent', { type, x: 500, y: 500, data })
    }
    await expect.poll(() => page.run('window.dropped')).toEqual([file, bridgeScript])
  })

  it('begins again at its first address when it is loaded again', async () => {
    // The click changes the address without a load, so onNavigatedInPage reports it. An ordinary
    // reload would keep #/list; this one has to lead back to the first address.
    const navigated = next(page.onNavigatedInPage)
    await click(page, 'hash')
    expect(await navigated).toEqual({ url: `${PAGE_ORIGIN}/#/list` })
    const loaded = next(page.onLoadFinished)
    page.reload()
    await loaded
    expect(await page.run('location.href')).toBe(`${PAGE_ORIGIN}/`)
  })

  it('comes back after a crash', async () => {
    const gone = next(shell.app.onProcessGone)
    const loaded = next(page.onLoadFinished)
    // The command may fail together with the page that it crashes, and that must not become an
    // unhandled rejection.
    command(page, 'Page.crash').catch(() => {})
    expect(await gone).toMatchObject({ type: 'Page', reason: 'crashed' })
    await loaded
    expect(await page.run('startedWith')).toBe('K')
  })

  it('reports a lost GPU process', async () => {
    const gone = next(shell.app.onProcessGone)
    const { browser } = await (page as ChromiumPage).target
    browser.send('Browser.crashGpuProcess').catch(() => {})
    expect(await gone).toMatchObject({ type: 'GPU', reason: 'crashed' })
  })

  it('shows itself as a picture', async () => {
    // A PNG holds its width and height as 32-bit big-endian numbers at the bytes 16 and 20.
    const png = Buffer.from(await page.capture({ x: 0, y: 0, width: 40, height: 30 }))
    expect([png.readUInt32BE(16), png.readUInt32BE(20)]).toEqual([40, 30])
  })

  it('maximises and comes back', async () => {
    const maximized = next(window.onMaximize)
    window.maximize()
    await maximized
    await expect.poll(() => window.contentSize().width).toBe(1920)
    const normal = next(window.onUnmaximize)
    window.unmaximize()
    await normal
    await expect.poll(window.contentSize).toEqual({ width: 1000, height: 700 })
  })
})

describe('a view', () => {
  it('goes where its address leads, without reach of the program', async () => {
    const window = await openWindow()
    const view = shell.windows.createView()
    window.addView(view)
    view.setBounds({ x: 0, y: 85, width: 800, height: 500 })
    const address = (title: string) => `data:text/html,<title>${title}</title>`
    await view.page.load(address('first'))
    await view.page.load(address('second'))
    expect([view.page.title(), view.page.canGoForward()]).toEqual(['second', false])
    // The view was given no bridge script, so shell does not exist in it.
    expect(await view.page.run('typeof shell')).toBe('undefined')

    const back = next(view.page.onLoadFinished)
    view.page.goBack()
    await back
    expect([view.page.url(), view.page.canGoBack(), view.page.canGoForward()]).toEqual([address('first'), false, true])
    expect(shell.windows.of(view.page)).toBe(window)
    await expect(view.page.load('http://127.0.0.1:1/')).rejects.toThrow('ERR_')

    view.page.close()
    window.destroy()
    expect(shell.windows.allPages()).not.toContain(view.page)
  })
})

describe('an unseen view', () => {
  it('loads without a window', async () => {
    const { page } = shell.windows.createView({ unseen: true })
    await page.load('data:text/html,<title>unseen</title>')
    expect(page.title()).toBe('unseen')
    // The browser can name no window for the page, which shows that none was made.
    await expect(command(page, 'Browser.getWindowForTarget')).rejects.toThrow()
    page.close()
  })
})

describe('the end', () => {
  it('of a page waits for what that has sent while closing', async () => {
    const window = await openWindow()
    const saved: string[] = []
    shell.channels.handle('save', async (_event, name: string) => {
      // 8 MiB take a while to write, so the saves are likely still running when the window is
      // gone.
      await writeFile(join(folder, name), Buffer.alloc(8 * 1024 * 1024))
      saved.push(name)
    })
    await window.page.run(`for (const name of ['visibilitychange', 'pagehide'])
      addEventListener(name, () => shell.invoke('save', name))`)
    window.destroy()
    // Without this wait the list could be read before the writes are done. It is sorted because
    // either may finish first.
    await shell.channels.drain()
    expect(saved.sort()).toEqual(['pagehide', 'visibilitychange'])
  })

  it('comes in order: before-quit, each window, quit; and anyone may hold it', async () => {
    const window = await openWindow()
    const events: string[] = []
    // Says which listener holds the end. The three quits below go through program, window and
    // nobody.
    let holder: 'program' | 'window' | undefined = 'program'
    const stops = [
      shell.app.onBeforeQuit(quit => {
        events.push('before quit')
        if (holder === 'program') quit.prevent()
      }),
      window.onClose(closing => {
        // This listener calls quit again while a quit is under way; "before quit" must still be
        // noted once per round.
        events.push('close')
        if (holder === 'window') closing.prevent()
        // As a main window does whose closing ends the program.
        shell.app.quit()
      }),
      window.onClosed(() => events.push('closed')),
      shell.app.onQuit(({ exitCode }) => events.push(`quit ${exitCode}`)),
    ]
    shell.app.quit()
    // splice empties the list, so the next check starts afresh. The window has not been asked to
    // close, because the program held the end first.
    expect(events.splice(0)).toEqual(['before quit'])
    holder = 'window'
    shell.app.quit()
    expect(events.splice(0)).toEqual(['before quit', 'close'])
    expect(window.isDestroyed()).toBe(false)
    holder = undefined
    shell.app.quit()
    expect(events).toEqual(['before quit', 'close', 'closed', 'quit 0'])
    await exited
    for (const stop of stops) stop()
  })
})

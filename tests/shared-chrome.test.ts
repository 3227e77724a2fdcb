/*
 * Opens real Chrome processes on one profile and checks how several users share them, who may
 * connect and what survives when they end. `open` gives a connection, `releaseChrome` gives one
 * back while others go on, and `closeChrome` ends the browser for everybody. The tests share the
 * site and the temporary folder, and most of them the profile too, so each has to end its Chrome
 * before the next begins. Build, site and folder are made at the top level, before any test runs.
 */
import { cpSync, mkdirSync, mkdtempSync, readFileSync, readlinkSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type Page } from 'playwright-core'
import { afterAll, expect, it, vi } from 'vitest'
import { closeChrome, type OpenChrome, openChrome, releaseChrome } from '../platform/chrome/chrome-process'
import { findChrome, openPlainPort } from '../platform/chrome/running-chrome'
import { findChromium } from '../platform/desktop-shell/chromium/process'
import { startSmallSite } from '../platform/executor/testing/small-site'
import { build } from '../scripts/build.mjs'
import { endProcessesIn, listProcesses } from './processes'

vi.stubEnv('KORVANE_HEADLESS', '1')
await build({ only: ['node'] })
const site = await startSmallSite()
const folder = mkdtempSync(join(tmpdir(), 'korvane-chrome-'))
const profile = join(folder, 'profile')
const NOTE = 'korvane-keeper.json'

afterAll(() => {
  site.close()
  endProcessesIn(folder)
  rmSync(folder, { recursive: true, force: true, maxRetries: 20 })
})

const open = (forUser = false) => openChrome({ executable: findChromium(), profile, maximized: true, forUser })
/**
 * Finds processes by their command line, which names the profile. An empty word matches all of
 * these, so `processesOf('')` tells whether anything is left.
 */
const processesOf = (word: string) =>
  listProcesses().filter(({ command }) => command.includes(profile) && command.includes(word))

async function visit({ context }: OpenChrome, path: string): Promise<Page> {
  const page = await context.newPage()
  await page.goto(site.url + path)
  return page
}

it('serves a run, the flow editor and a login at once, and none takes anything along when it goes', async () => {
  // At the same moment, they start one Chrome.
  const [run, editor, login] = await Promise.all([open(), open(true), open(true)])
  // One caller starts the browser and the other two join it; two starts would mean a race for the
  // profile.
  expect([run, editor, login].filter(({ wasStarted }) => wasStarted)).toHaveLength(1)

  const page = await visit(editor, '/things')
  // The page was opened over the editor's connection and has to turn up in that of the run. This
  // can take a moment, so the search is repeated until it no longer fails.
  const same = await vi.waitFor(() => run.context.pages().find(tab => tab.url() === page.url()) ?? expect.fail())
  await releaseChrome(login)
  // The wait for the event begins before the click, otherwise a quick download could be missed. It
  // also shows that the run still works after the login has gone.
  const [download] = await Promise.all([same.waitForEvent('download'), same.locator('#file').click()])
  expect(readFileSync(await download.path(), 'utf8')).toBe('内容')

  await releaseChrome(run)
  const [popup] = await Promise.all([page.waitForEvent('popup'), page.evaluate(`void open('/list')`)])
  await popup.locator('li').first().waitFor()
  await closeChrome(editor)
  expect(processesOf('')).toEqual([])
})

it('is opened again while a page still waits for a silent site', async () => {
  const stopped = await open()
  const page = await stopped.context.newPage()
  // This load gets no answer, and its promise is rejected when the page goes. The empty catch
  // keeps that from failing the test as an unhandled rejection.
  page.goto(`${site.url}/silent`).catch(() => {})
  // Only once the request is out does the page really wait for the site; a release before that
  // would test nothing.
  await page.waitForRequest('**/silent')
  await releaseChrome(stopped)
  await closeChrome(await open())
})

it('lets in nobody who cannot read the profile, and web pages never', async () => {
  const chrome = await open()
  const page = await visit(chrome, '/list')
  const note = join(profile, NOTE)
  // The mask drops the bits for the file type: 0o100600 becomes 0o600, readable and writable by
  // the owner alone.
  expect(statSync(note).mode & 0o777).toBe(0o600)
  expect(processesOf('--remote-debugging-port')).toEqual([])
  // `fetch` doesn't take a ws address, so the scheme is swapped to reach the same host and port.
  const { origin, pathname } = new URL(chrome.endpoint.replace('ws:', 'http:'))
  expect((await fetch(`${origin}/json/version`)).status).toBe(404)
  const connects = (address: string) =>
    page.evaluate(
      `new Promise(done => Object.assign(new WebSocket('${address}'), { onopen: () => done(true), onerror: () => done(false) }))`,
    )
  // Same port, but without the path from the endpoint: knowing the port must not be enough.
  expect(await connects(chrome.endpoint.replace(pathname, '/devtools/browser'))).toBe(false)

  const port = await openPlainPort(chrome)
  const plain = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  expect(plain.contexts()[0]?.pages()).toHaveLength(chrome.context.pages().length)
  await plain.close()
  // A program could just connect to this port, yet a script in a web page must be turned away from
  // it.
  expect(await connects(`ws://127.0.0.1:${port}/devtools/browser`)).toBe(false)

  // Somebody else's logins lie behind the note of a copied profile.
  const copy = join(folder, 'copy')
  mkdirSync(copy)
  cpSync(note, join(copy, NOTE))
  // The note is the same in both folders, but it counts only in the profile that the running
  // Chrome uses.
  expect([await findChrome(copy), await findChrome(profile)]).toEqual([null, { endpoint: chrome.endpoint }])
  await closeChrome(chrome)
})

it('keeps a new login when its keeper is killed, and opens again at once after every end', async () => {
  await visit(await open(), '/login')
  const kill = (word: string) => process.kill(processesOf(word)[0]?.pid ?? expect.fail(), 'SIGKILL')
  kill('chrome-keeper')
  const second = await open()
  expect(await (await visit(second, '/account')).locator('h1').innerText()).toBe('user=xiaohe')
  // Chrome's lock is a symbolic link whose target ends in the process id: 'my-host-4321' gives
  // 4321. The last part is taken because a host name may contain hyphens itself.
  process.kill(Number(readlinkSync(join(profile, 'SingletonLock')).split('-').at(-1)), 'SIGKILL')
  const third = await open()
  // True only if a new browser was started, so the killed one was not taken for a living one.
  expect(third.wasStarted).toBe(true)
  await closeChrome(third)
  expect([await findChrome(profile), processesOf('')]).toEqual([null, []])
})

it('keeps what sites store, also below a Chinese name where the locale knows none', async () => {
  vi.stubEnv('LC_ALL', 'C')
  const openPartner = () => openChrome({ executable: findChromium(), profile: join(folder, '小何'), maximized: true })
  const first = await openPartner()
  // Stored on one path and read on another: `localStorage` belongs to the origin, so both pages
  // see the same.
  await (await visit(first, '/login')).evaluate('localStorage.setItem("name", "小何")')
  await closeChrome(first)
  const second = await openPartner()
  expect(await (await visit(second, '/account')).evaluate('localStorage.getItem("name")')).toBe('小何')
  await closeChrome(second)
})

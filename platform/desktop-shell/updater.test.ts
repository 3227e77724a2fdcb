/*
 * Runs the updater against an HTTP server on loopback that plays both the feed and the download
 * host, with a key pair made for the run. A test puts its answer in `feed`, and the bytes to
 * download in `served` if they differ from the intact installer, then builds an updater with
 * `start` and follows its events. The folder under `userData` is shared by the tests and outlives
 * an updater, so one updater can find the installer that an earlier one stored; `downloads` shows
 * whether it was fetched again.
 */
import { createHash, generateKeyPairSync, sign } from 'node:crypto'
import { chmodSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest'
import { createInMemoryShell } from './in-memory'
import { createUpdater, isNewerVersion, type UpdaterOptions } from './updater'

const userData = mkdtempSync(join(tmpdir(), 'korvane-updater-'))
const { publicKey, privateKey } = generateKeyPairSync('ed25519')
const key = publicKey.export({ type: 'spki', format: 'pem' }).toString()
const installer = Buffer.alloc(300_000, 'installer')

const damaged = Buffer.from(installer)
// Byte 7 is the "e" of the first "installer" in the fill. Zeroing it keeps the length at 300,000,
// so the size still matches and the hash has to catch it. `Buffer.from` copied the bytes, so
// `installer` stays intact.
damaged[7] = 0

/**
 * Undefined is answered with 204, a string goes out as it is, and other values go out as JSON.
 */
let feed: unknown
/** Nothing for a download that breaks off. */
let served: Buffer | undefined = installer
let downloads = 0
const server = createServer((request, response) => {
  if (request.url === '/feed') {
    if (feed === undefined) response.writeHead(204).end()
    else response.end(typeof feed === 'string' ? feed : JSON.stringify(feed))
    return
  }
  downloads += 1
  // Without `served`, the head promises 300,000 bytes, but the connection is destroyed after two.
  if (served) response.end(served)
  else response.writeHead(200, { 'content-length': installer.length }).write('in', () => response.destroy())
})
/**
 * The port is known only once the server listens, so this can't be a constant.
 */
const address = () => `http://127.0.0.1:${(server.address() as AddressInfo).port}`

/**
 * With `signedText`, the signature covers another text than the one sent. Size and hash describe
 * the intact installer, whatever `served` holds.
 */
function release(version: string, signedText?: (release: string) => string) {
  const sha512 = createHash('sha512').update(installer).digest('hex')
  const installers = { here: { url: `${address()}/setup.run`, size: installer.length, sha512 } }
  const text = JSON.stringify({ version, releaseNotes: 'new', installers })
  return {
    release: text,
    signature: sign(null, Buffer.from(signedText?.(text) ?? text), privateKey).toString('base64'),
  }
}

/** An updater and what became of it: its events in order, and the installers it started. */
function start(settings: Pick<UpdaterOptions, 'publicKey' | 'startInstaller'> = {}) {
  const { app } = createInMemoryShell({ userData })
  const events: string[] = []
  const started: { file: string; args: readonly string[] }[] = []
  const updater = createUpdater({
    app,
    publicKey: key,
    system: 'here',
    // `settings` is spread after this, so an explicit `startInstaller: undefined` removes the
    // recorder and the updater falls back to really spawning the file.
    startInstaller: (file, args) => started.push({ file, args }),
    ...settings,
  })
  updater.feed = `${address()}/feed`
  updater.installOnQuit = false
  updater.onChecking(() => events.push('checking'))
  updater.onAvailable(({ version }) => events.push(`available ${version}`))
  updater.onNotAvailable(({ version }) => events.push(`not available ${version}`))
  // Settles with the first error or finished download. If the feed has nothing newer, neither
  // comes and it stays pending, so such a test must look at `events` instead.
  const outcome = new Promise<string>(resolve => {
    updater.onError(error => resolve(error.message))
    updater.onDownloaded(({ version }) => resolve(`downloaded ${version}`))
  })
  return { app, updater, events, started, outcome }
}

beforeAll(() => new Promise<void>(resolve => void server.listen(0, '127.0.0.1', resolve)))
beforeEach(() => {
  served = installer
  downloads = 0
})
afterAll(() => {
  server.close()
  rmSync(userData, { recursive: true })
})

describe('updater', () => {
  it('downloads a signed release once and installs it when the program has quit', async () => {
    feed = release('1.2.0')
    const first = start()
    await first.updater.check()
    expect(await first.outcome).toBe('downloaded 1.2.0')
    expect(first.events).toEqual(['checking', 'available 1.2.0'])

    // A second updater on the same folder stands for the next start of the program: the stored
    // file's hash matches, so it reports the download without fetching.
    const { app, updater, started, outcome } = start()
    await updater.check()
    await outcome
    expect(downloads).toBe(1)
    // Holding the quit back shows that nothing is started while it can still be prevented; `exit`
    // then ends the program.
    app.onBeforeQuit(quitting => {
      quitting.prevent()
      expect(started).toEqual([])
      app.exit(0)
    })
    updater.quitAndInstall({ silent: false, restart: true })
    await app.ended
    expect(started).toEqual([{ file: expect.any(String), args: [`--wait-for=${process.pid}`, '--restart'] }])
    expect(installer.equals(readFileSync(started[0]?.file ?? ''))).toBe(true)
  })

  // The answers are functions because this table is built before the server has a port. In the
  // first row, the replaced "3" makes the signature one for version 1.1.0.
  it.each<[string, () => unknown, Buffer | undefined, string]>([
    [
      'a release signed for another text',
      () => release('1.3.0', text => text.replace('3', '1')),
      installer,
      '签名无效',
    ],
    ['a page in the place of the feed', () => '<html>Sign in to this network</html>', installer, '无法识别'],
    ['an installer with one changed byte', () => release('1.3.0'), damaged, '与签名不符'],
    ['an installer that goes on', () => release('1.3.0'), Buffer.concat([installer, installer]), '与签名不符'],
    ['a download that breaks off', () => release('1.3.0'), undefined, '下载中断'],
  ])('refuses %s', async (_, answer, download, message) => {
    feed = answer()
    served = download
    const { app, updater, started, outcome } = start()
    await updater.check()
    expect(await outcome).toContain(message)
    // Even with installing on quit switched on, a refused release must leave nothing ready to
    // start.
    updater.installOnQuit = true
    app.quit()
    await app.ended
    expect(started).toEqual([])
  })

  it('opens the program again when the installer can’t be started', async () => {
    feed = release('1.2.0')
    const { app, updater, outcome } = start({ startInstaller: undefined })
    await updater.check()
    await outcome
    // Without the execute bit the spawn fails, while the content and its hash stay right, so the
    // check in `quitAndInstall` still passes.
    chmodSync(join(userData, 'updates/korvane-1.2.0.run'), 0o600)
    updater.quitAndInstall({ silent: false, restart: true })
    await expect.poll(() => app.relaunches).toHaveLength(1)
  })

  it('says "up to date" only after a feed said so', async () => {
    feed = release('1.2.0')
    // An empty key is not replaced by the environment's, since `??` gives way only to null and
    // undefined.
    const withoutKey = start({ publicKey: '' })
    await withoutKey.updater.check()
    expect(await withoutKey.outcome).toContain('没有设置验证更新的密钥')
    expect(withoutKey.events).toEqual(['checking'])
    const offline = start()
    offline.updater.feed = 'http://127.0.0.1:1'
    await offline.updater.check()
    expect(await offline.outcome).toContain('无法连接更新服务')

    for (const answer of [undefined, release('1.0.0')]) {
      feed = answer
      // A feed without any release, as the local cloud's, needs no key.
      const { updater, events } = start(answer ? {} : { publicKey: '' })
      await updater.check()
      expect(events).toEqual(['checking', 'not available 1.0.0'])
    }
  })

  it('compares versions by number', () => {
    // As text, "1.10.0" would sort before "1.9.9"; as numbers, 10 beats 9 in the second part.
    expect(isNewerVersion('1.10.0', '1.9.9')).toBe(true)
    expect(isNewerVersion('1.0.0', '1.0.0')).toBe(false)
    expect(isNewerVersion('1.9.9', '2.0.0')).toBe(false)
  })
})

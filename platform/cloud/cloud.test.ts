/*
 * Starts a whole cloud on a free port over a temporary folder and speaks to it as clients do, by
 * HTTP and by WebSocket. `ask` turns an endpoint and its request into a fetch and hands back the
 * reply's envelope, refusals included, while `get` builds on it and insists on success. The
 * folder, the running cloud and the token are shared and replaced on the way, so the tests depend
 * on their order. Whoever closes the shared cloud has to put a running one in its place. Sign-in
 * codes are read from the cloud's inbox, where a person would look for them.
 */
import { createCipheriv, createHash } from 'node:crypto'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs'
import { createServer, request as sendRequest } from 'node:http'
import { type AddressInfo, connect, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { json } from 'node:stream/consumers'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { unzipSync } from 'fflate'
import { afterAll, beforeAll, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { WebSocket } from 'ws'
import { PAGE_ORIGIN } from '../../common/app-constants'
import type { TaskSchema } from '../../common/apps/task-document'
import * as account from '../../common/cloud/account'
import * as apps from '../../common/cloud/apps'
import { type CloudResponse, type Endpoint, placeRequest } from '../../common/cloud/endpoint'
import { uploadAddress } from '../../common/cloud/files'
import * as partners from '../../common/cloud/partners'
import * as templates from '../../common/cloud/role-templates'
import * as skills from '../../common/cloud/skills'
import { startScriptedMessagesServer } from '../agent-program/testing/scripted-messages-server'
import { decryptBase64ToJson } from '../payload-cipher'
import { type Cloud, startCloud } from './server'

let folder: string
let cloud: Cloud
/**
 * Undefined until the tests of the door sign in. Up to then `ask` sends no authorization header
 * unless it is given a token. The signed-in tests replace it before each test.
 */
let token: string
/**
 * Collects the addresses instead of opening a browser. Nothing empties it, so a test looks at the
 * last entry or at the growth since its own start.
 */
const openedPages: string[] = []
const openPage = (address: string) => void openedPages.push(address)
/**
 * Port 0 lets the system pick a free port, so `cloud.url` may differ after a restart and must be
 * read anew. The folder stays the same, which lets accounts and logins outlive a restart. The
 * control secret becomes the last part of the path under `/control/`.
 */
const start = () => startCloud({ port: 0, dataFolder: folder, controlSecret: 'control', modelPace: 0, openPage })

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'korvane-cloud-'))
  cloud = await start()
})
afterAll(async () => {
  await cloud.close()
  rmSync(folder, { recursive: true })
})

/**
 * The default for `as` is read at the time of the call, so a later sign-in takes effect by itself.
 * The HTTP status is not looked at: a refusal comes back as an envelope with its own code, and
 * only a broken connection or a body that isn't JSON rejects.
 */
async function ask<Q extends object, R>(endpoint: Endpoint<Q, R>, request: Q, as = token): Promise<CloudResponse<R>> {
  const { method, url, params, data } = placeRequest(endpoint, request)
  const query = new URLSearchParams()
  for (const [name, value] of Object.entries(params ?? {})) query.set(name, String(value))
  const reply = await fetch(`${cloud.url}${url}?${query}`, {
    method,
    headers: { 'content-type': 'application/json', ...(as && { authorization: as }) },
    body: data && JSON.stringify(data),
  })
  return (await reply.json()) as CloudResponse<R>
}

/** The result of a call that has to succeed. */
async function get<Q extends object, R>(endpoint: Endpoint<Q, R>, request: Q): Promise<R> {
  const { code, msg, result } = await ask(endpoint, request)
  // Comparing code and message together puts the server's own sentence into the report of a failed
  // test.
  expect({ code, msg }).toEqual({ code: 'success', msg: '' })
  return result as R
}

/**
 * Takes the first message for the address. A number that signs in twice therefore gets its new
 * code only if that one is found ahead of the used one.
 */
const codeFor = (to: string) => cloud.inbox.read().find(message => message.to === to)?.code ?? ''

/**
 * The first login of a number also makes its account. Nothing throws here when a step is refused,
 * so such a failure shows only at the next request that needs a login.
 */
async function signIn(phone: string): Promise<string> {
  await ask(account.sendCode, { type: 1, phone })
  const login = await ask(account.login, { loginType: 1, type: 1, phone, messageCode: codeFor(phone) })
  return login.result?.token ?? ''
}

/**
 * Enciphers a password with the key and IV of the cloud's own settings. CFB works as a stream and
 * gets no padding from Node, so it is added by hand: every added byte holds the number of bytes
 * added. The 7 bytes of "guessed" get 9 bytes of value 9, and a text of exactly 16 bytes gets 16
 * more.
 */
function encipher(password: string): string {
  const { accountKey, accountIv } = JSON.parse(readFileSync(join(folder, 'settings.json'), 'utf8'))
  const text = Buffer.from(password)
  const padding = 16 - (text.length % 16)
  const cipher = createCipheriv('aes-256-cfb', accountKey, accountIv)
  return Buffer.concat([cipher.update(text), cipher.update(Buffer.alloc(padding, padding)), cipher.final()]).toString(
    'base64',
  )
}

/**
 * One page that is large enough for everything a test makes, the 400 partners further down
 * included.
 */
const shown = { pageNo: 1, pageSize: 9999 }

/**
 * Makes only the workspace. Its partner has no instance yet, but is listed all the same. The name
 * serves as the path too, and comes back as `ownerDir`.
 */
async function addPartner(name: string): Promise<string> {
  return (await get(partners.addWorkspace, { name, icon: '', path: name })).wkpCode
}

describe('an account', () => {
  it('is made by phone and code, and a code serves once and not after five wrong tries', async () => {
    const phone = '13800000001'
    const login = (messageCode: string) => ask(account.login, { loginType: 1, type: 1, phone, messageCode })
    expect(await login('')).toMatchObject({ code: 'refused', msg: '验证码已失效，请重新获取。' })
    await ask(account.sendCode, { type: 1, phone })
    // While the first code is unused, a second one is refused. Once it has served, the next can be
    // asked for at once, as happens below.
    expect((await ask(account.sendCode, { type: 1, phone })).msg).toContain('刚刚发送过')
    const code = codeFor(phone)
    expect(await login(code)).toMatchObject({
      code: 'success',
      result: { nickname: '用户0001', canPublishDhTemplate: 1 },
    })
    expect((await login(code)).code).toBe('refused')

    await ask(account.sendCode, { type: 1, phone })
    const next = codeFor(phone)
    // The guess must never be the true code by chance: when that is 000000, 000001 is tried
    // instead.
    const wrong = next === '000000' ? '000001' : '000000'
    for (let tries = 0; tries < 5; tries++) expect((await login(wrong)).msg).toContain('不正确')
    // This is the right code. Five wrong guesses have used it up, so it is refused like one that
    // has ended.
    expect((await login(next)).msg).toContain('已失效')
  })

  it('with a password is known after a restart, and neither password nor token lies in its files', async () => {
    const email = 'Ann@Example.com'
    // The blanks at both ends belong to the password. Further down, the same words without them
    // must be refused, so neither side may trim.
    const password = ' geheim 密码 '
    await ask(account.sendCode, { type: 2, email })
    const registration = { loginType: 2, type: 2, username: 'Ann', email, password: encipher(password) } as const
    // The code was asked for in mixed case, but the inbox knows the address in small letters only.
    const messageCode = codeFor(email.toLowerCase())
    expect(await ask(account.register, { ...registration, messageCode })).toMatchObject({ code: 'success' })
    expect((await ask(account.sendCode, { type: 2, email })).msg).toContain('已经注册')

    const login = (text: string) =>
      ask(account.login, { loginType: 2, type: 1, source: 'actuator', email, password: encipher(text) })
    expect((await login('geheim 密码')).msg).toBe('账号或密码不正确。')
    const { token: annsToken = '' } = (await login(password)).result ?? {}
    // The new cloud knows nothing but what lies in the folder. That it accepts the old token shows
    // that a login is kept there in some form, and the search below shows that it isn't the token
    // itself.
    await cloud.close()
    cloud = await start()
    expect((await ask(account.currentUser, {}, annsToken)).result).toMatchObject({ nickname: 'Ann' })
    // The second file is SQLite's write-ahead log, where the latest writes may still be. It is
    // read while the cloud runs, because SQLite normally removes the log when the last connection
    // closes.
    const files = ['cloud.db', 'cloud.db-wal'].map(name => readFileSync(join(folder, name)))
    for (const secret of [annsToken, password]) expect(files.some(file => file.includes(secret))).toBe(false)
    // Windows has no such permission bits. The mask cuts off the bits for the file's type, which
    // `mode` also holds.
    if (process.platform !== 'win32') expect(statSync(join(folder, 'settings.json')).mode & 0o777).toBe(0o600)
  })
})

it('opens the page with the codes by an address that works once', async () => {
  await cloud.close()
  cloud = await start()
  await ask(account.sendCode, { type: 1, phone: '13800000003' })
  const openedPage = openedPages.at(-1) ?? ''
  // The opened address must not give away the inbox's lasting secret. It leads on to the inbox by
  // a redirect, which `fetch` follows: `page.url` is where it ended. The second visit finds
  // nothing, so an address left in a browser's history is of no use.
  expect(openedPage).not.toContain(cloud.inbox.secret)
  const page = await fetch(openedPage)
  expect([page.url, page.status]).toEqual([cloud.inboxUrl, 200])
  expect((await fetch(openedPage)).status).toBe(404)
})

describe('a stranger', () => {
  it('gets no new guesses, and few browser windows, by asking for the codes of other numbers', async () => {
    await cloud.close()
    cloud = await start()
    const phone = '13800000004'
    const windowsBefore = openedPages.length
    await ask(account.sendCode, { type: 1, phone })
    // Forty other numbers, 10 to 49, each with eleven digits in all. If they pushed the first
    // number out of the cloud's memory, it could get a fresh code and with it five more guesses.
    // The refusal that follows shows that it is still remembered.
    for (let other = 10; other < 50; other++) await ask(account.sendCode, { type: 1, phone: `137000000${other}` })
    expect((await ask(account.sendCode, { type: 1, phone })).msg).toContain('刚刚发送过')
    // 41 codes were asked for since the count was taken, but only five of them opened a window.
    expect(openedPages.length - windowsBefore).toBe(5)
  })

  it('gets ten tries at a password, however fast and in whatever letter case', async () => {
    const login = (email: string) =>
      ask(account.login, { loginType: 2, type: 1, source: 'actuator', email, password: encipher('guessed') })
    // All 14 are sent without waiting for an answer, seven in each spelling. Counted by spelling,
    // neither would reach ten and none would be stopped. Counted only after a slow check of the
    // password, more than ten could slip through. So a try has to be counted at once, and under
    // one form of the address.
    const replies = await Promise.all(
      Array.from({ length: 14 }, (_, index) => login(index % 2 ? 'bob@example.com' : 'BOB@example.com')),
    )
    expect(replies.filter(({ msg }) => msg?.includes('不正确'))).toHaveLength(10)
    expect(replies.filter(({ msg }) => msg?.includes('次数过多'))).toHaveLength(4)
    // The limit belongs to one address: another one still gets the usual answer. Neither address
    // has an account, and the sentence doesn't tell that.
    expect((await login('eve@example.com')).msg).toContain('不正确')
  })
})

describe('the door', () => {
  /** `fetch` lets nobody choose these headers. */
  const knock = (path: string, headers: Record<string, string>) =>
    new Promise<number | undefined>((resolve, reject) => {
      const asked = sendRequest(cloud.url + path, { headers }, response => {
        resolve(response.statusCode)
        // Nobody reads the body, and an unread one would keep the connection occupied.
        response.resume()
      })
      asked.once('error', reject).end()
    })

  // The status tells only whether the door lets a request in. `/user/info` gives 200 even without
  // a token, since a missing login is told in the envelope, whereas the data service and the
  // models answer 401. The slash in the file's path is encoded because a plain `../` would be
  // resolved before the request is sent.
  it.each([
    ['a foreign name', '/user/info', { host: 'evil.example' }, 403],
    ['a foreign page', '/user/info', { origin: 'http://evil.example' }, 403],
    ['the program’s page', '/user/info', { origin: PAGE_ORIGIN }, 200],
    ['a broken address', '//', {}, 400],
    ['a guessed inbox', '/inbox/guess', {}, 404],
    ['a guessed control address', '/control/guess', {}, 404],
    ['a file outside the folder', '/files/..%2fsettings.json', {}, 404],
    ['no token for the data service', '/mcp', {}, 401],
    ['no key for the models', '/model/v1/messages', {}, 401],
  ])('answers %s', async (_, path, headers, status) => {
    expect(await knock(path, headers)).toBe(status)
  })

  it('answers a wrong request with a sentence, and an old token as expired', async () => {
    token = await signIn('13800000002')
    expect(await ask(partners.partnerList, { pageNo: 0, pageSize: 10 })).toMatchObject({
      msg: '请求内容不正确：pageNo。',
    })
    // Sent by hand, as `ask` can only produce valid JSON. No token goes with it, so the complaint
    // about the JSON shows that the body is read before the login is checked.
    const broken = await fetch(`${cloud.url}/wkp/add`, { method: 'POST', body: '{"name":' })
    expect(await broken.json()).toMatchObject({ msg: '请求内容不是有效的 JSON。' })
    cloud.switches.expireLogins()
    expect(await ask(account.currentUser, {})).toMatchObject({ code: 'login_time_out' })
    // The argument has to be given: without it the default would send the shared token again.
    expect(await ask(account.currentUser, {}, '')).toMatchObject({ code: 'login_time_out' })
  })
})

describe('signed in', () => {
  // Counting up gives each test an account of its own, so its lists hold only what it has made
  // itself. `String(phones)` is the number of the user who is signed in, unless the test has
  // counted further.
  let phones = 13_900_000_000
  beforeEach(async () => {
    token = await signIn(String(++phones))
  })

  it('partners are listed before and after their instance is made, and leave with their apps', async () => {
    const wkpCode = await addPartner('小禾')
    const list = async () => (await get(partners.partnerList, shown)).data
    const [unfinished] = await list()
    expect(unfinished).toMatchObject({ wkpCode, wkpName: '小禾', ownerDir: '小禾', templateId: null })

    const plain = { source: 0, description: null, avatar: null, roleSnapshot: null, capabilitySummary: null }
    await get(partners.createInstance, { wkpCode, displayName: '小禾', ...plain })
    const origin = { templateId: 't', templateVersion: '1', source: 1, roleSnapshot: null, capabilitySummary: null }
    // A second instance for the same workspace changes the partner that is there. The list below
    // must have exactly one row, still with the code that it had before any instance was made.
    await get(partners.createInstance, { wkpCode, displayName: '小禾苗', description: null, avatar: null, ...origin })
    const code = unfinished?.code ?? ''
    expect(await list()).toMatchObject([{ code, wkpName: '小禾苗', templateId: 't' }])
    await get(partners.updateInstance, { code, name: '大禾', description: '新', avatar: 'a' })

    // A code that is named twice in one call is bound once and not reported. Only what was bound
    // before the call counts as skipped.
    const bound = await get(partners.batchAddAppToWorkspace, { wkpCode, appCodeList: ['shop-prices', 'shop-prices'] })
    expect(bound).toEqual({ skippedAppCodes: [] })
    expect(await get(partners.batchAddAppToWorkspace, { wkpCode, appCodeList: ['shop-prices'] })).toEqual({
      skippedAppCodes: ['shop-prices'],
    })
    const appRows = async () => (await get(apps.appList, shown)).data
    expect(await appRows()).toMatchObject([{ source: 1, relationWkpList: [{ wkpCode, wkpName: '大禾' }] }])

    const otherToken = await signIn(String(++phones))
    expect((await ask(partners.deleteInstance, { code }, otherToken)).code).toBe('refused')
    await get(partners.deleteInstance, { code })
    expect(await list()).toEqual([])
    // Deleting the partner removes the binding, not the app: its row stays, with no partner in it.
    expect(await appRows()).toMatchObject([{ code: 'shop-prices', relationWkpList: [] }])
  })

  it('an app moves between partners, and a batch with an unknown app binds none', async () => {
    const [one, other] = [await addPartner('甲'), await addPartner('乙')]
    // The first app of the batch exists. That the list is empty afterwards shows that the batch is
    // carried out as a whole or not at all.
    const failed = await ask(partners.batchAddAppToWorkspace, { wkpCode: one, appCodeList: ['form-fill', 'unknown'] })
    expect(failed.msg).toBe('应用商店中没有这个应用。')
    expect((await get(apps.appList, shown)).data).toEqual([])

    await get(partners.addAppToWorkspace, { appCode: 'form-fill', wkpCode: one })
    const places = async () => (await get(apps.appList, shown)).data[0]?.relationWkpList.map(({ wkpCode }) => wkpCode)
    await get(partners.moveWorkspaceApp, { appCode: 'form-fill', sourceWkpCode: one, targetWkpCode: other })
    expect(await places()).toEqual([other])
    await get(partners.moveWorkspaceApp, { appCode: 'form-fill', sourceWkpCode: other, targetWkpCode: '' })
    // An empty list means that the app's row is still there. If the row had gone too, `places`
    // would give undefined and the test would fail.
    expect(await places()).toEqual([])
  })

  it('an own app is released, changed and read, by its owner only', async () => {
    const file = await get(uploadAddress, { contentType: 'text/plain', type: 'app_schema', fileName: 'a.t' })
    const upload = () => fetch(file.uploadUrl, { method: 'PUT', body: 'enciphered' })
    expect((await upload()).status).toBe(200)
    // An upload address takes one file. The download address needs no token and still gives the
    // first content.
    expect((await upload()).status).toBe(403)
    expect(await (await fetch(file.downloadUrl)).text()).toBe('enciphered')

    const texts = { icon: '', versionDesc: '', description: '', introduction: '', manifest: '', runParams: '' }
    const info = { appCode: '', name: '我的应用', version: '1.0.0', schemaPath: file.downloadUrl, ...texts }
    const { code } = await get(apps.releaseApp, info)
    // The code from the first release makes the second one a new version of the same app. Reading
    // it then gives the latest version, with exactly the fields that were sent.
    await get(apps.releaseApp, { ...info, appCode: code, version: '1.1.0' })
    expect(await get(apps.appInfo, { appCode: code })).toEqual({ ...info, appCode: code, version: '1.1.0' })
    const otherToken = await signIn(String(++phones))
    expect((await ask(apps.releaseApp, { ...info, appCode: code }, otherToken)).code).toBe('refused')
    expect((await ask(apps.appInfo, { appCode: code }, otherToken)).code).toBe('refused')
  })

  it('store apps hold a flow that the program can decipher, whose inputs belong to its nodes', async () => {
    const { accountKey, accountIv } = JSON.parse(readFileSync(join(folder, 'settings.json'), 'utf8'))
    const { data } = await get(apps.storeAppList, { pageNo: 1, pageSize: 50, tag: '' })
    expect(data).toHaveLength(4)
    for (const { appCode, icon = '' } of data) {
      await get(apps.downloadStoreApp, { appCode, sign: 'korvane' })
      const { schemaPath } = await get(apps.appInfo, { appCode })
      const text = await (await fetch(schemaPath)).text()
      const { graph, globalParams, url }: TaskSchema = JSON.parse(
        decryptBase64ToJson(text, accountKey, accountIv, true),
      )
      const children = graph.flatMap(node => node.sequence)
      // Every node but the first must be the child of exactly one node. With children [1, 2] at
      // node 0 and [3] at node 2, the sorted list is 1, 2, 3, the same as the indexes after the
      // first. A node that is left out, named twice or unknown breaks the equality. The graph has
      // to be listed in ascending order of its indexes.
      expect(children.toSorted((a, b) => a - b)).toEqual(graph.slice(1).map(({ index }) => index))
      // An input that a person fills in acts on the flow through its binding. The value that it
      // starts with must therefore be the one that stands in the bound node's field.
      for (const { binding, value } of globalParams) {
        const node = graph.find(({ uid }) => uid === binding?.nodeUid)
        expect(node?.parameters[binding?.field ?? '']).toBe(value)
      }
      expect((await fetch(icon)).headers.get('content-type')).toBe('image/svg+xml')
      if (url.startsWith('http')) expect((await fetch(url)).status).toBe(200)
    }
  })

  it('role templates come as packages, and new versions only from their publisher', async () => {
    const { data } = await get(templates.templateList, { pageNo: 1, pageSize: 50, keyword: '电商' })
    expect(data.map(({ id }) => id)).toEqual(['store-operator'])
    const download = await get(templates.templateDownload, { id: 'store-operator' })
    expect(download.apps).toEqual([{ appCode: 'shop-prices' }])
    const files = unzipSync(new Uint8Array(await (await fetch(download.downloadUrl)).arrayBuffer()))
    expect(Object.keys(files)).toEqual(
      expect.arrayContaining([
        'dh.manifest.json',
        'role.manifest.json',
        'role.md',
        'resources/skills/product-copy/SKILL.md',
      ]),
    )

    // Takes away what the cloud keeps for itself, so that the rest can be published again. `isOwn`
    // is kept for the comparison at the end.
    const { downloadCount, createTime, updateTime, isOwn, ...listing } = await get(templates.templateInfo, {
      id: 'store-operator',
    })
    const publish = (changes: Partial<typeof listing>) => ask(templates.publishTemplate, { ...listing, ...changes })
    const bundle = await get(uploadAddress, { contentType: 'application/zip', type: 'dh_bundle', fileName: 'a.zip' })
    // An address alone is not enough: until the file has been put there, publishing is refused.
    expect((await publish({ id: 'own', bundleUrl: bundle.downloadUrl })).msg).toContain('还没有上传')
    await fetch(bundle.uploadUrl, { method: 'PUT', body: 'zip' })
    // Without an `id` among the changes this is the existing template, which belongs to another
    // publisher. A higher version number doesn't help.
    expect((await publish({ bundleUrl: bundle.downloadUrl, version: '2.0.0' })).msg).toContain('其他发布者')
    const dependencies = { apps: [{ appCode: 'app_own', name: '货单' }] }
    expect((await publish({ id: 'own', bundleUrl: bundle.downloadUrl, dependencies })).msg).toContain(
      '“货单”是自建应用',
    )
    expect((await publish({ id: 'own', bundleUrl: bundle.downloadUrl })).code).toBe('success')
    await publish({ id: 'own', bundleUrl: bundle.downloadUrl, version: '1.1.0' })
    // Version 1.0.0 of the listing is published a second time, after 1.1.0. It replaces the
    // earlier 1.0.0 instead of adding a third entry, and the order below stays with 1.1.0 first.
    const again = await publish({ id: 'own', bundleUrl: bundle.downloadUrl, name: '改过的' })
    expect(again.result).toMatchObject({ version: '1.0.0', name: '改过的' })
    expect(await get(templates.templateVersions, { id: 'own' })).toEqual([{ version: '1.1.0' }, { version: '1.0.0' }])
    expect([isOwn, (await get(templates.templateInfo, { id: 'own' })).isOwn]).toEqual([false, true])
  })

  it('skills have true sizes and digests', async () => {
    const { data, hasNextPage } = await get(skills.skillList, { pageNo: 1, pageSize: 4 })
    expect([data.length, hasNextPage]).toEqual([4, true])
    for (const { id } of data) {
      const { downloadUrl, sha256, size } = await get(skills.skillDownload, { id })
      const bytes = new Uint8Array(await (await fetch(downloadUrl)).arrayBuffer())
      expect([bytes.length, createHash('sha256').update(bytes).digest('hex')]).toEqual([size, sha256])
      expect(Object.keys(unzipSync(bytes))).toEqual(['SKILL.md'])
    }
  })

  it('a login is exchanged for the data service’s tools', async () => {
    // The form of a standard OAuth token exchange. It can't go through `ask`, which sends JSON: a
    // body of `URLSearchParams` makes `fetch` send it as a form.
    const exchange = (subject_token: string) =>
      fetch(`${cloud.url}/oauth2/token`, {
        method: 'POST',
        body: new URLSearchParams({
          grant_type: 'urn:ietf:params:oauth:grant-type:token-exchange',
          client_id: 'tml-product',
          subject_token,
          subject_token_type: 'urn:tml:params:oauth:token-type:login-token',
          resource: cloud.url,
        }),
      })
    expect((await exchange('old')).status).toBe(400)
    const { access_token } = (await (await exchange(token)).json()) as { access_token: string }
    const client = new Client({ name: 'test', version: '1' })
    const requestInit = { headers: { authorization: `Bearer ${access_token}` } }
    await client.connect(new StreamableHTTPClientTransport(new URL(`${cloud.url}/mcp`), { requestInit }))
    expect((await client.listTools()).tools.map(({ name }) => name)).toEqual(['list_brands', 'brand_mentions'])
    expect(await client.callTool({ name: 'brand_mentions', arguments: { brand: '青禾茶饮' } })).toMatchObject({
      content: [{ text: expect.stringContaining('204') }],
    })
    await client.close()
  })

  it('the model key ends with the last login, and the next login gets another', async () => {
    const status = async (key: string) => {
      const body = JSON.stringify({ model: 'practice-model', messages: [{ role: 'user', content: '你好' }] })
      const headers = { authorization: `Bearer ${key}` }
      return (await fetch(`${cloud.url}/model/v1/messages`, { method: 'POST', headers, body })).status
    }
    const first = await get(account.llmBootstrap, {})
    expect(first.modelOffers).toEqual([{ code: 'practice-model' }])
    // A second login of the same user leaves the key valid. The key hangs on there being any login
    // at all, not on the one that it was fetched with.
    await signIn(String(phones))
    expect(await status(first.virtualKey)).toBe(200)
    cloud.switches.expireLogins()
    expect(await status(first.virtualKey)).toBe(401)

    token = await signIn(String(phones))
    const next = await get(account.llmBootstrap, {})
    // A new login doesn't bring the old key back to life. The revision changes together with the
    // key.
    expect([await status(first.virtualKey), await status(next.virtualKey)]).toEqual([401, 200])
    expect(next.bootstrapRevision).not.toBe(first.bootstrapRevision)
  })

  it('the socket knows the login', async () => {
    const socket = new WebSocket(`${cloud.url.replace('http', 'ws')}/webSocket`)
    const answers: unknown[] = []
    const closed = new Promise(resolve => socket.once('close', resolve))
    const say = (event: string) => socket.send(JSON.stringify({ event, data: { authorization: token } }))
    // The talk drives itself: the first answer brings about the heartbeat, and the second makes
    // the cloud drop the connection, which settles `closed`. If an answer stays away, the test
    // ends by its time limit.
    socket.on('message', text => {
      answers.push(JSON.parse(String(text)))
      if (answers.length === 1) say('HEARTBEAT')
      else cloud.switches.dropSocket()
    })
    socket.once('open', () => say('AUTHORIZATION'))
    await closed
    expect(answers).toEqual([
      { event: 'AUTHORIZATION', data: 'success' },
      { event: 'HEARTBEAT_RSP', data: {} },
    ])
  })

  it('tests bring about refusals, broken connections, late bindings and many partners', async () => {
    const flip = (command: object) =>
      fetch(`${cloud.url}/control/control`, { method: 'POST', body: JSON.stringify(command) })
    await flip({ command: 'addPartners', phone: String(phones), count: 400 })
    const list = () => ask(partners.partnerList, shown)
    expect((await list()).result?.data).toHaveLength(400)
    // The fault lies on the path that the partner list is asked by, and holds for one request. The
    // first list is refused, and the next one succeeds.
    await flip({ command: 'setFault', path: '/dh/instance/list', fault: { refuse: '请稍候', times: 1 } })
    expect((await list()).msg).toBe('请稍候')
    expect((await list()).code).toBe('success')

    await flip({ command: 'setFault', path: '/wkp/add', fault: { breakAfter: true, times: 1 } })
    // The connection breaks in place of an answer, so `fetch` itself rejects and there is no
    // envelope to look at.
    await expect(addPartner('断线')).rejects.toThrow()
    const wkpCode = (await list()).result?.data[0]?.wkpCode ?? ''
    await flip({ command: 'showBindingsAfter', lists: 2 })
    await get(partners.addAppToWorkspace, { appCode: 'link-list', wkpCode })
    const bindings = async () => (await get(apps.appList, shown)).data[0]?.relationWkpList.length
    // The calls run one after the other, from left to right. The first two lists still hide the
    // new binding, and the third shows it.
    expect([await bindings(), await bindings(), await bindings()]).toEqual([0, 0, 1])
    // The cloud is shared, so a fault that is left behind would hit the tests after this one.
    await flip({ command: 'clearFaults' })
  })

  it('the model gateway answers a request that is too large, so that the program can shorten it', async () => {
    const { gatewayBaseUrl, virtualKey } = await get(account.llmBootstrap, {})
    const headers = { authorization: `Bearer ${virtualKey}` }
    // On a connection of its own: one that was kept may close while all this is on its way.
    const request = sendRequest(`${gatewayBaseUrl}v1/messages`, { method: 'POST', headers, agent: false })
    // 65 MiB, or 68,157,440 bytes. `once` rejects when the request fails, so it is not enough for
    // the gateway to cut the connection: it has to send a reply that can be read.
    request.end(Buffer.alloc(65 * 1024 * 1024))
    const [reply] = await once(request, 'response')
    expect([reply.statusCode, await json(reply)]).toMatchObject([413, { error: { type: 'request_too_large' } }])
  })

  it('a provider’s model answers through the gateway, with the provider’s own key', async () => {
    // The answers are given in this order: the first request gets the text, the second the
    // refusal. The refusal repeats the key, to show what the gateway makes of it.
    const provider = await startScriptedMessagesServer('Real.', { status: 401, error: 'Wrong key: provider-key' })
    process.env.KORVANE_PROVIDER_URL = provider.url
    process.env.KORVANE_PROVIDER_KEY = 'provider-key'
    process.env.KORVANE_PROVIDER_MODELS = 'big, small'
    // The practice cloud goes on running beside the new one, over the same folder. That is why the
    // shared token is valid in both. It has to be put back at the end, for the tests that follow
    // and for the final closing.
    const practiceCloud = cloud
    try {
      cloud = await startCloud({ port: 0, dataFolder: folder })
      const { gatewayBaseUrl, virtualKey, modelOffers } = await get(account.llmBootstrap, {})
      expect(modelOffers).toEqual([{ code: 'big' }, { code: 'small' }])
      const complete = () =>
        fetch(`${gatewayBaseUrl}v1/messages`, {
          method: 'POST',
          headers: { authorization: `Bearer ${virtualKey}` },
          body: JSON.stringify({ model: 'big', messages: [{ role: 'user', content: 'Hi' }], stream: true }),
        })
      expect(await (await complete()).text()).toContain('Real.')
      expect(provider.requests[0]?.headers).toMatchObject({ 'x-api-key': 'provider-key' })
      // The gateway exchanges the credentials: the provider gets its own key, and the user's
      // virtual key stays behind.
      expect(provider.requests[0]?.headers.authorization).toBeUndefined()
      const refusal = await complete()
      // The provider's status is passed on as it is, but its key is blanked out of the text before
      // the user sees it.
      expect([refusal.status, await refusal.text()]).toEqual([401, expect.stringContaining('Wrong key: ***')])
      await provider.close()
      const unreachable = await complete()
      expect([unreachable.status, await unreachable.text()]).toEqual([502, expect.stringContaining('连接不上模型服务')])
      await cloud.close()
    } finally {
      cloud = practiceCloud
      for (const name of ['URL', 'KEY', 'MODELS']) delete process.env[`KORVANE_PROVIDER_${name}`]
    }
  })

  it('a provider behind a proxy is reached, also once the program names another proxy', async () => {
    const provider = await startScriptedMessagesServer('One.', 'Two.')
    const hosts: string[] = []
    const startProxy = async () => {
      // A proxy in miniature. Whatever host a CONNECT request names, the tunnel leads to the
      // scripted server. The 200 has to be written before the two sides are joined, since the
      // client sends nothing through the tunnel until then.
      const proxy = createServer().on('connect', ({ url }, client: Socket) => {
        hosts.push(String(url))
        const upstream = connect(Number(new URL(provider.url).port), '127.0.0.1', () => {
          client.write('HTTP/1.1 200 OK\r\n\r\n')
          client.pipe(upstream).pipe(client)
        })
      })
      await once(proxy.listen(0, '127.0.0.1'), 'listening')
      onTestFinished(() => void proxy.close())
      return `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`
    }
    // Names under `.invalid` never resolve, so an answer can only come through a proxy. The
    // variables are set before the cloud starts.
    vi.stubEnv('KORVANE_PROVIDER_URL', 'http://models.invalid')
    vi.stubEnv('KORVANE_PROVIDER_KEY', 'key')
    vi.stubEnv('KORVANE_PROVIDER_MODELS', 'big')
    vi.stubEnv('http_proxy', await startProxy())
    const practiceCloud = cloud
    try {
      cloud = await startCloud({ port: 0, dataFolder: folder })
      const { gatewayBaseUrl, virtualKey } = await get(account.llmBootstrap, {})
      const headers = { authorization: `Bearer ${virtualKey}` }
      const body = JSON.stringify({ model: 'big', messages: [{ role: 'user', content: 'Hi' }] })
      const complete = async () =>
        (await fetch(`${gatewayBaseUrl}v1/messages`, { method: 'POST', headers, body })).text()
      expect(await complete()).toContain('One.')
      await cloud.setProxy({ http_proxy: await startProxy() })
      expect(await complete()).toContain('Two.')
      // Both proxies write into this list. Two entries for two requests mean that the second
      // answer came through a new tunnel, not through one kept from before the change.
      expect(hosts).toEqual(['models.invalid:80', 'models.invalid:80'])
    } finally {
      await cloud.close()
      cloud = practiceCloud
      // Also gives `http_proxy` back the value that it had outside the test.
      vi.unstubAllEnvs()
      await provider.close()
    }
  })
})

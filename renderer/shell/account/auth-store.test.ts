/*
 * Tests the login store together with the real `http` layer, with the bridge to the main process,
 * `fetch` and `localStorage` replaced by fakes. `sendRequestsFor` ties the requests to the store
 * of the running test, so a refusal in any answer can end that store's login. Most tests first
 * load the profile with its token through the bridge and then choose the cloud's next answer.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { CloudResponse } from '../../../common/cloud/endpoint'
import { http, sendRequestsFor } from '../cloud/http'
import { appToast } from '../feedback/toast'
import { AuthStore } from './auth-store'

const stored = new Map<string, string>()
const invoke = vi.fn(async (channel: string): Promise<unknown> => {
  // Fails in all tests, so a login has to succeed without it.
  if (channel === 'auth:verified') throw new Error('no schedule')
  return channel === 'auth:get-profile' ? { id: 7, token: 'secret', nickname: 'Lin' } : {}
})
/**
 * Builds a new response for each call, because a body can be read only once.
 */
const reply = vi.fn((_url: string, _request: RequestInit): Response => answer({ code: 'success', msg: '' }))
const answer = (body: CloudResponse, status = 200) => Response.json(body, { status })
const toast = vi.spyOn(appToast, 'error').mockImplementation(() => {})
const suspended = () => invoke.mock.calls.filter(([channel]) => channel === 'auth:suspend').length

let store: AuthStore
beforeEach(() => {
  vi.stubGlobal('window', {
    genericChannelBridge: { invoke },
    installationSettings: { cloudApiUrl: 'http://cloud' },
  })
  // Has no `getItem`, so an attempt to read from it would throw.
  vi.stubGlobal('localStorage', {
    setItem: (name: string, value: string) => stored.set(name, value),
    removeItem: (name: string) => stored.delete(name),
  })
  vi.stubGlobal('fetch', async (url: string, request: RequestInit) => reply(url, request))
  vi.spyOn(console, 'error').mockImplementation(() => {})
  store = new AuthStore()
  sendRequestsFor(store)
})
afterEach(() => {
  vi.unstubAllGlobals()
  // Clears the recorded calls, which the counts rely on, and leaves the default answers in place.
  vi.clearAllMocks()
})

it('lets the user in when the cloud takes the login, and writes the token nowhere', async () => {
  // No profile is loaded yet, so there is no token and nothing is sent.
  expect(await store.fetchUserInfo()).toBe('expired')
  expect(reply).not.toHaveBeenCalled()

  await store.getLoaclUserInfo()
  reply.mockReturnValueOnce(answer({ code: 'success', msg: '', result: { nickname: 'Lin Wei' } }))
  expect(await store.fetchUserInfo()).toBe('authenticated')
  expect(reply.mock.calls[0]).toMatchObject([
    'http://cloud/user/info',
    { headers: { Authorization: 'secret' }, credentials: 'omit', cache: 'no-store' },
  ])
  expect(store.state).toMatchObject({
    sessionVerified: true,
    currentUserInfo: { token: 'secret', nickname: 'Lin Wei' },
  })
  // The id comes from the profile and the nickname from the cloud, whose value wins; the token is
  // left out.
  expect(stored.get('userInfo')).toBe('{"id":7,"nickname":"Lin Wei"}')
})

it('tells an expired login from a cloud that cannot be reached', async () => {
  await store.getLoaclUserInfo()
  reply.mockReturnValueOnce(answer({ code: 10013, msg: '' }))
  expect(await store.fetchUserInfo()).toBe('expired')
  // This login was never confirmed, so there is no session to suspend.
  expect(suspended()).toBe(0)
  // `fetch` reports a failed connection by throwing a TypeError, unlike a refusal, which is an
  // answer.
  reply.mockImplementationOnce(() => {
    throw new TypeError('Failed to fetch')
  })
  expect(await store.fetchUserInfo()).toBe('unavailable')
  expect(toast.mock.calls).toEqual([['无法连接服务，请检查网络后重试']])
})

it('expires a confirmed login once, without a toast', async () => {
  await store.getLoaclUserInfo()
  // The default answer is a success, which confirms the login.
  await store.fetchUserInfo()
  // Two forms of the same refusal: a known code with status 200, and status 401 with whatever
  // code.
  const refusals: [CloudResponse, number][] = [
    [{ code: 'login_time_out', msg: '' }, 200],
    [{ code: 'any', msg: '' }, 401],
  ]
  for (const [body, status] of refusals) {
    reply.mockReturnValueOnce(answer(body, status))
    await expect(http({ url: '/x', method: 'get' })).rejects.toBeTruthy()
  }
  expect(store.state).toMatchObject({ sessionExpired: true, sessionVerified: false })
  // Two refusals, yet one suspension and no toast.
  expect([suspended(), toast.mock.calls.length]).toEqual([1, 0])
})

it('shows a refusal only to who asked for that', async () => {
  const refusal = { code: 'taken', msg: '' }
  // Not `mockReturnValue`: both requests would share one response, whose body the first has used
  // up.
  reply.mockImplementation(() => answer(refusal))
  expect(await http({ url: '/x', method: 'post', data: {} })).toEqual(refusal)
  // With `efficient` the same refusal rejects and is shown; as its message is empty, the general
  // text appears.
  await expect(http({ url: '/x', method: 'post', data: {}, efficient: true })).rejects.toEqual(refusal)
  expect(toast.mock.calls).toEqual([['请求失败']])
})

/*
 * Exercises the account channels as a page would call them, over an in-memory shell and a
 * temporary folder that holds the profile and the password. The services behind them are real
 * except for the model, the queues, the schedulers and the gateway, whose fakes write what they
 * are told into the shared `steps`. Comparing that list shows both what happened and in which
 * order, so a test empties it once its preparations are done. Replies of the cloud come from a
 * stubbed `fetch`.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { RunQueueItem } from '../../../common/apps/run-queue'
import { auth, rememberedPassword } from '../../../common/ipc/channels/auth'
import { pushes } from '../../../common/ipc/channels/pushes'
import { createInMemoryShell, type InMemoryShell } from '../../../platform/desktop-shell/in-memory'
import { installDesktopShell } from '../../../platform/desktop-shell/main'
import { AuthRepository } from '../../account/auth-repository'
import { AuthService } from '../../account/auth-service'
import { configureAuthProfileReader } from '../../account/current-profile'
import { RememberedPassword } from '../../account/remembered-password'
import { request } from '../../cloud/cloud-request'
import { createFileAssetFixture } from '../../store/file-assets/testing'
import { pageApi } from '../testing'
import { registerAuthIpc } from './auth-ipc'

let fixture: ReturnType<typeof createFileAssetFixture>
let shell: InMemoryShell
let steps: string[]
/**
 * The gateway fake looks this up at each start, so a test can replace it after the handlers are
 * registered and keep a start pending.
 */
let gatewayStarts: () => Promise<void>

const note = (text: string) => () => void steps.push(text)
/**
 * The note is written during the call itself, because an async function runs at once up to its
 * first await. The order in `steps` is therefore the order of the calls, not of their completion.
 */
const noteLater = (text: string) => async () => void steps.push(text)
const account = () => pageApi(shell.page, auth)
/**
 * Counts from the start of the test; emptying `steps` doesn't reset it.
 */
const expiries = () => shell.page.receivedOn(pushes.authExpired.channel).length

const running = (wkpCode: string, triggerType: RunQueueItem['triggerType']) => ({
  wkpCode,
  queue: [{ wkpCode, triggerType, status: 'running' } as RunQueueItem],
})

beforeEach(() => {
  fixture = createFileAssetFixture()
  const { folder, database, files } = fixture
  shell = createInMemoryShell({ userData: folder })
  installDesktopShell(shell)
  steps = []
  gatewayStarts = async () => {}
  const repository = new AuthRepository(database, files)
  configureAuthProfileReader(() => repository.getUserProfile())
  const { page } = shell
  registerAuthIpc({
    authService: new AuthService(repository),
    rememberedPassword: new RememberedPassword(files),
    mainWindow: { getWindow: () => shell.windows.of(page) },
    accountModel: {
      clearServerManagedLlmAccess: noteLater('model off'),
      // Fails each time, so every login in these tests also shows that signing in succeeds without
      // the model.
      ensureServerManagedLlmConnection: () => {
        steps.push('model on')
        return Promise.reject(new Error('offline'))
      },
    },
    unattendedWork: {
      runQueues: {
        setScheduledAllowed: allowed => void steps.push(`queue ${allowed}`),
        cancelWaitingScheduled: note('waiting off'),
        // Both runs are in progress, but only W1 was started by schedule. Closing the gate must
        // therefore note `run W1 off` and nothing for W2.
        getAllQueues: () => [running('W1', 'scheduled'), running('W2', 'manual')],
      },
      executor: { stopInstance: async wkpCode => void steps.push(`run ${wkpCode} off`) },
      scheduler: { activate: note('scheduler on'), suspend: note('scheduler off') },
      scheduledTasks: { activate: note('tasks on'), suspend: noteLater('tasks off') },
      gateway: {
        start: async () => {
          steps.push('gateway on')
          await gatewayStarts()
        },
        stop: noteLater('gateway off'),
      },
    },
  })
})
afterEach(() => {
  vi.unstubAllGlobals()
  fixture.remove()
})

const STARTED = ['queue true', 'tasks on', 'scheduler on', 'gateway on']
/**
 * The gateway comes last because `close` waits for the scheduled work to end before it stops the
 * gateway.
 */
const STOPPED = ['scheduler off', 'tasks off', 'queue false', 'waiting off', 'run W1 off', 'gateway off']

it('lets a user in whose stored profile can no longer be read', async () => {
  await account().setProfile({ id: 1, token: 'first' })
  // Spoils the stored file so that reading it fails. The next login must replace it all the same,
  // and must count as a new one that renews the model.
  writeFileSync(join(fixture.folder, 'security/auth/profile.json'), 'sealed elsewhere')
  await expect(account().getProfile()).rejects.toThrow('Auth profile is unavailable')
  steps = []
  await account().setProfile({ id: 1, token: 'second' })
  expect(await account().getProfile()).toEqual({ id: 1, token: 'second' })
  expect(steps).toContain('model on')
})

describe('work in the user’s name', () => {
  it('runs from the confirmed login to its end, and stops only what was scheduled', async () => {
    // No token is stored yet, so the confirmation opens nothing.
    await account().verified()
    expect(steps).toEqual([])
    await account().setProfile({ id: 1, token: 'first' })
    // Storing the profile has noted the renewal of the model, which would spoil the exact
    // comparison below.
    steps = []
    await account().verified()
    expect(steps).toEqual(STARTED)
    steps = []
    await account().suspend()
    expect(steps).toEqual(STOPPED)
    // Suspending stops the work but keeps the profile; only `invalidate` removes it as well.
    expect(await account().getProfile()).toEqual({ id: 1, token: 'first' })
    await account().invalidate()
    expect(await account().getProfile()).toBeNull()
  })

  it('stays off when the user leaves while the gateway connects', async () => {
    await account().setProfile({ token: 'first' })
    let connect = () => {}
    gatewayStarts = () =>
      new Promise(resolve => {
        connect = resolve
      })
    const verified = account().verified()
    // From here on `open` is waiting for the gateway, and `connect` holds the function that ends
    // this wait.
    await vi.waitFor(() => expect(steps).toContain('gateway on'))
    await account().suspend()
    connect()
    await verified
    // The first stop comes from `suspend`, the second from `open`, which finds the gate closed
    // once its start has finished. Without the second, a gateway that connects late would stay on.
    expect(steps.slice(-2)).toEqual(['gateway off', 'gateway off'])
  })
})

it('ends once when the cloud refuses the present login, and ignores replies to an earlier one', async () => {
  const refuse = async () => Response.json({ code: '10013' })
  vi.stubGlobal('fetch', refuse)
  await account().setProfile({ token: 'first' })
  await request({ url: '/user/info' })
  // The login is stored but not confirmed, so the gate is still closed and the page hears nothing.
  expect(expiries()).toBe(0)

  await account().verified()
  // The request leaves with the token `first`, but `second` is stored when the refusal arrives.
  // The two differ, so the gate stays open for the last part of the test.
  vi.stubGlobal('fetch', async () => {
    // The user signs in anew while the reply is on its way.
    await account().setProfile({ token: 'second' })
    return refuse()
  })
  await request({ url: '/user/info' })
  expect(expiries()).toBe(0)

  vi.stubGlobal('fetch', refuse)
  steps = []
  // Both replies refuse the same token. The first closes the gate, the second finds it closed, and
  // so one push goes out.
  await Promise.all([request({ url: '/user/info' }), request({ url: '/app/list' })])
  expect(expiries()).toBe(1)
  await vi.waitFor(() => expect(steps.toSorted()).toEqual(STOPPED.toSorted()))
})

it('renews the model of the account with each new login, whether or not the cloud answers', async () => {
  const renewals = ['model off', 'model on']
  expect(await account().setProfile({ token: 'first' })).toEqual({})
  expect(steps).toEqual(renewals)
  // The same token with another nickname is no new login, and neither is an empty token, so the
  // model is renewed once in all.
  await account().setProfile({ token: 'first', nickname: 'Ann' })
  await account().setProfile({ token: '' })
  expect(steps).toEqual(renewals)
})

it('forgets the user when signing out, and starts the program anew by the ordered quit', async () => {
  await account().setProfile({ token: 'first' })
  const quitting = vi.fn()
  shell.app.onBeforeQuit(quitting)
  await account().clearProfile()
  expect(await shell.app.ended).toBe(0)
  expect([quitting.mock.calls.length, shell.app.relaunches.length]).toEqual([1, 1])
  expect(configuredToken()).toBeUndefined()
})

/**
 * Reads through a repository of its own, so the answer comes from storage and not from what the
 * registered service may remember.
 */
const configuredToken = () => new AuthRepository(fixture.database, fixture.files).getUserProfile()?.token

it('keeps the remembered password sealed until it is removed', async () => {
  const password = pageApi(shell.page, rememberedPassword)
  expect(await password.read()).toBeNull()
  await password.write('old')
  // The spaces at both ends belong to the password and must come back unchanged.
  await password.write(' geheim 1 ')
  expect(await password.read()).toBe(' geheim 1 ')
  expect(readFileSync(join(fixture.folder, 'security/auth/remembered-password'), 'utf8')).not.toContain('geheim')
  await password.remove()
  // Removing what is already gone must not fail.
  await password.remove()
  expect(await password.read()).toBeNull()
  await password.write('new')
  expect(await password.read()).toBe('new')
})

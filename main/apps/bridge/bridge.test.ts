/*
 * Runs the workspace bridge against a real cache in an in-memory database, with the queue and the
 * running instances replaced by plain arrays. The bridge reads those arrays through functions, so
 * a test changes the live state by assigning new ones, even after the bridge was built. Apps and
 * workspaces enter through the cache's sync calls and come back joined with that state. Text
 * search and the normalizing of manifests are also tested directly, without the bridge.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import type { RunQueueItem, RunQueueSnapshot } from '../../../common/apps/run-queue'
import type { RunningAppInstance } from '../../../common/apps/workspace-apps'
import { DatabaseRuntime } from '../../store/database-runtime'
import { RunLogRepository } from '../run-logs/run-log-repository'
import { RunLogService } from '../run-logs/run-log-service'
import { WorkspaceCacheRepository } from '../workspaces/workspace-cache-repository'
import { AppManifestService, normalizeManifestDocument } from './app-manifest-service'
import { extractSearchTerms } from './app-search'
import { withoutRuns } from './testing'
import { WorkspaceBridgeService } from './workspace-bridge-service'

let database: DatabaseRuntime
let cache: WorkspaceCacheRepository
let bridge: WorkspaceBridgeService
let queues: RunQueueSnapshot[]
let running: RunningAppInstance[]

beforeEach(async () => {
  database = DatabaseRuntime.open(':memory:')
  cache = new WorkspaceCacheRepository(database, '/home/Korvane')
  queues = []
  running = []
  bridge = new WorkspaceBridgeService({
    cache,
    ...withoutRuns(() => queues),
    runLogs: new RunLogService(new RunLogRepository(database, () => 'ann')),
    manifests: new AppManifestService(cache),
    deliveryRoot: '/home/Korvane',
    runningApps: { getRunningInstances: () => running },
  })
  // W1 comes with an absolute folder from elsewhere; its local path is nevertheless expected below
  // the cache's own root, as `/home/Korvane/one`.
  await cache.syncWorkspaces([
    { wkpCode: 'W1', wkpName: 'One', ownerDir: '/data/one' },
    { wkpCode: 'W2', wkpName: 'Two', ownerDir: 'two' },
  ])
  // Set so that the snapshot has something to leave out; otherwise the check for `remoteDebugPort`
  // would prove nothing.
  cache.setRemoteDebugPort('W1', 38000)
  const manifest = JSON.stringify({ summary: 'Reads 评论 of a page', inputContract: { example: { city: 'Oslo' } } })
  // A1 exists in both workspaces, which shows whether state is kept apart by workspace and not by
  // app code alone. A2 has no manifest.
  await cache.syncAppInstances([
    { appCode: 'A1', wkpCode: 'W1', appName: '商品', appVersion: '3.1', source: 0, manifest },
    { appCode: 'A2', wkpCode: 'W1', appName: 'Weather', source: 0 },
    { appCode: 'A1', wkpCode: 'W2', appName: '商品', appVersion: '3.1', source: 0, manifest },
  ])
})
afterEach(() => database.close())

/**
 * Holds only the members these tests need; the cast covers the rest.
 */
const item = (id: string, appCode: string, status: RunQueueItem['status'] = 'waiting') =>
  ({ id, appCode, wkpCode: 'W1', status }) as RunQueueItem

describe('partners and apps', () => {
  it('show what each app is doing at this moment', () => {
    // A1 has a running and a waiting task, and running wins. A2 has two waiting tasks but counts
    // as one queued app, and the later one, t4, is shown as its item.
    queues = [
      { wkpCode: 'W1', queue: [item('t1', 'A1', 'running'), item('t2', 'A1'), item('t3', 'A2'), item('t4', 'A2')] },
    ]
    expect(bridge.getWorkspaceDetail('W1')).toMatchObject({
      wkpName: 'One',
      appCount: 2,
      runningAppCount: 1,
      queuedAppCount: 1,
      apps: [
        { appCode: 'A1', executionState: 'running', queueItem: { id: 't1' }, runningInstance: null },
        { appCode: 'A2', executionState: 'queued', queueItem: { id: 't4' } },
      ],
    })
    expect(bridge.getAppCapability('W2', 'A1')).toMatchObject({ executionState: 'idle', queueItem: null })
    // Only waiting tasks have a position: t2 is first and t3 second, while the running t1 gets
    // null.
    expect(bridge.getQueuePosition('W1', 't3')).toBe(2)
    expect(bridge.getQueuePosition('W1', 't1')).toBeNull()

    // With the queue empty, a running instance alone must still make its workspace busy.
    queues = []
    running = [{ taskId: 't1', appCode: 'A1', appName: '商品', wkpCode: 'W1' }]
    expect(bridge.getWorkspaceStatus('W1')).toMatchObject({ state: 'busy', runningTaskCount: 1, queuedTaskCount: 0 })
    expect(bridge.getWorkspaceStatus('W2')).toMatchObject({ busy: false, queueLength: 0 })
    expect(bridge.listWorkspaces().map(({ wkpCode, runningAppCount }) => [wkpCode, runningAppCount])).toEqual([
      ['W1', 1],
      ['W2', 0],
    ])
    expect(JSON.stringify(bridge.getSnapshot())).not.toContain('remoteDebugPort')
  })

  it('are null or empty when unknown', () => {
    // A2 is not an app of W2, hence null. For an app that is known but has no manifest the same
    // call throws, as a later test shows.
    const unknown = [
      bridge.getWorkspaceDetail('W9'),
      bridge.getWorkspaceStatus('W9'),
      bridge.getAppManifest('W2', 'A2'),
    ]
    expect(unknown).toEqual([null, null, null])
    expect(bridge.searchApps('W9', '')).toEqual([])
    expect(bridge.getWorkspaceLocalPath('W9')).toBeNull()
    expect(bridge.getWorkspaceLocalPath('W1')).toBe('/home/Korvane/one')
  })

  // A blank keyword keeps every app. The others match A1 through its manifest summary, and A2
  // through its name regardless of case and through its code.
  it.each([
    ['  ', ['A1', 'A2']],
    ['请抓取评论', ['A1']],
    ['WEATHER today', ['A2']],
    ['a2', ['A2']],
  ])('are found by %j', (keyword, found) => {
    expect(bridge.searchApps('W1', keyword).map(({ appCode }) => appCode)).toEqual(found)
  })

  it('are ranked for a goal by what speaks for them', async () => {
    const app = (appCode: string, appName: string, manifest?: object) => {
      return { appCode, appName, wkpCode: 'W1', source: 0, manifest: manifest && JSON.stringify(manifest) }
    }
    // `intents` is a text where a list is expected, so it brings no points as an intent, though
    // its words still count in the term search.
    const hints = { summary: '读取留言', triggerHints: { keywords: ['评论', '天气'], intents: '评论' } }
    // Replaces the earlier apps: A1 would otherwise score through its summary and appear in the
    // ranking.
    await cache.syncAppInstances([
      app('X1', '小红书评论采集'),
      app('X2', '天气'),
      app('X3', '阅读', hints),
      app('X4', '安装评论'),
    ])
    const route = bridge.routeGoal('W1', ' 评论 ')
    // X3 gets 5 for the keyword and 2 × 2 for the terms “评论” and “留言”. X4 and X1 get 6 for the
    // name and 2 for one term; their tie is settled by the Chinese order of the names. X2 scores 0
    // and is dropped.
    expect(route.recommendations.map(({ app, score }) => [app.appCode, score])).toEqual([
      ['X3', 9],
      ['X4', 8],
      ['X1', 8],
    ])
    expect(route.preferredApp?.reasons).toEqual(['命中关键词：评论', '命中说明书关键词：2 个'])
    expect(route).toMatchObject({ goal: '评论', nextAction: 'read_manifest', preferredApp: { summary: '读取留言' } })
    expect(bridge.routeGoal('W1', ' ')).toMatchObject({ recommendations: [], nextAction: 'report_unavailable' })
  })
})

it('finds a text under all its usual names', () => {
  // The order matters: synonyms of the whole text come before the words found inside it. “主页” is
  // both a synonym and such a word, and appears only once, at its first place.
  const synonyms = ['xhs', 'xiaohongshu', 'redbook', 'kol', 'creator', 'author', '账号', '主页', '小红书', '博主']
  expect(extractSearchTerms('小红书博主主页')).toEqual(['小红书博主主页', ...synonyms])
})

describe('a manifest', () => {
  it('comes with the version of the app itself', () => {
    expect(bridge.getAppManifest('W1', 'A1')).toMatchObject({
      appVersion: '3.1',
      appName: '商品',
      wkpName: 'One',
      manifest: { summary: 'Reads 评论 of a page' },
      workspaceStatus: { state: 'idle' },
    })
    expect(() => bridge.getAppManifest('W1', 'A2')).toThrow('未找到该应用的 manifest 缓存信息')
  })

  it('of the older form is brought into the present one', () => {
    // The first entry loses its blanks, its empty list and the unknown member. The second keeps
    // its null default but becomes optional, since 'yes' is not a boolean. The last two have no
    // usable name or are no object, and vanish.
    const params = [
      { name: ' url ', required: true, aliases: [], examples: ['x'], other: 1 },
      { name: 'count', type: 'number', default: null, required: 'yes' },
      { name: ' ' },
      'no record',
    ]
    // An empty `whenNotToUse` counts as missing and is filled from `skip_when`, without the blank
    // entry and the number.
    const old = { routing: { select_when: ' a ', skip_when: ['b', ' ', 3] }, whenNotToUse: [], x: 1 }
    expect(normalizeManifestDocument({ ...old, inputContract: { params, required: [], example: 2 } })).toEqual({
      ...old,
      whenToUse: ['a'],
      whenNotToUse: ['b'],
      inputContract: {
        params,
        example: 2,
        required: [{ name: 'url', type: 'string', description: '', required: true, examples: ['x'] }],
        optional: [{ name: 'count', type: 'number', description: '', default: null }],
      },
    })
    // Nothing may change here: `whenToUse` already has an entry that outranks `select_when`, and
    // empty `params` leave the contract alone, even its odd `required` list.
    const present = { whenToUse: ['c'], routing: { select_when: 'a' }, inputContract: { required: [1], params: [] } }
    expect(normalizeManifestDocument(present)).toEqual(present)
  })
})

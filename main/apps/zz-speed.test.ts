/*
 * Prints how long the cache and the bridge take to return from calls over a large made-up set of
 * partners. It asserts nothing, so only a thrown error can fail it.
 */
import { it } from 'vitest'
import { DatabaseRuntime } from '../store/database-runtime'
import { AppManifestService } from './bridge/app-manifest-service'
import { WorkspaceBridgeService } from './bridge/workspace-bridge-service'
import { WorkspaceCacheRepository } from './workspaces/workspace-cache-repository'

it('speed', () => {
  const database = DatabaseRuntime.open(':memory:')
  const cache = new WorkspaceCacheRepository(database, '/k')
  const ws = Array.from({ length: 400 }, (_, i) => ({ wkpCode: `W${i}`, wkpName: 'n', ownerDir: `w${i}` }))
  // All apps share this one manifest of 100 parameters, so each of them brings a sizeable text to
  // work through.
  const manifest = JSON.stringify({
    a: Array.from({ length: 100 }, (_, i) => ({ name: `param ${i}`, description: 'some words here', type: 'string' })),
  })
  // 400 partners with 5 apps each make 2000 instances. The codes A0 to A4 repeat for every
  // partner.
  const apps = ws.flatMap(w =>
    Array.from({ length: 5 }, (_, i) => ({ appCode: `A${i}`, wkpCode: w.wkpCode, appName: 'x', source: 0, manifest })),
  )
  const time = (name: string, f: () => unknown) => {
    const t = performance.now()
    f()
    console.log(name, Math.round(performance.now() - t), 'ms')
  }
  time('ws', () => cache.syncWorkspaces(ws))
  time('apps', () => cache.syncAppInstances(apps))
  // Sends the identical list again, the case in which no app differs from the list before.
  time('apps again', () => cache.syncAppInstances(apps))
  const bridge = new WorkspaceBridgeService({
    cache,
    execution: { getAllQueues: () => ({ success: true, queues: [] }) },
    runLogs: {} as never,
    manifests: new AppManifestService(cache),
    deliveryRoot: '/k',
  })
  time('list', () => bridge.listWorkspaces())
  time('detail', () => bridge.getWorkspaceDetail('W3'))
  console.log(manifest.length)
})

import { shallow } from 'zustand/shallow'
import type { DeliverySummary } from '../../../../common/content/delivery'
import type { WorkspaceContentApi } from '../../../../common/ipc/window'
import type { ArtifactView } from '../../../conversation/artifacts/artifact-view'
import { pageGlobals } from '../../../shell/bridge/bridge'
import { LiveStore } from '../../../shell/stores/live-store'
import { shouldRevealWorkspaceContentChange, workspaceContentDeliveryToArtifactView } from '../model/delivery-view'

/** The files that the partner has delivered, newest first, for as long as one of its conversations is open. */
export class DeliveriesStore extends LiveStore<{ artifacts: ArtifactView[] }> {
  private watching?: AbortController
  /** By all that they were made of. A new record would make each picture be read again. */
  private views = new Map<string, ArtifactView>()

  constructor(private readonly onDelivered: () => void) {
    super({ artifacts: [] })
  }

  protected begin(life: AbortSignal) {
    life.addEventListener('abort', () => this.follow(undefined))
  }

  follow(sessionId: string | undefined) {
    this.watching?.abort()
    this.watching = new AbortController()
    const api = pageGlobals().workspaceContentApi
    if (api && sessionId) this.watch(api, sessionId, this.watching.signal)
    else this.show([], '')
  }

  private watch(api: WorkspaceContentApi, sessionId: string, signal: AbortSignal) {
    const refresh = oneAtATime(async () => {
      if (signal.aborted) return
      const deliveries = await api.listDeliveries({ sessionId }).catch(error => {
        if (!signal.aborted) console.error('Failed to load Workspace content deliveries:', error)
        return []
      })
      if (!signal.aborted) this.show(deliveries, sessionId)
    })

    // Whoever comes back from another program may have changed a file there.
    window.addEventListener('focus', refresh, { signal })

    const versions = new Map<string, number>()
    const unsubscribe = api.onChanged(event => {
      const aggregate = `${event.aggregateType}:${event.aggregateId}`
      if (event.version <= (versions.get(aggregate) ?? 0)) return
      versions.set(aggregate, event.version)
      void refresh()
      if (shouldRevealWorkspaceContentChange(event)) this.onDelivered()
    })

    const watched = api.watch(sessionId)
    // Only now, or a delivery between list and watch would be missed.
    void watched
      .catch(error => signal.aborted || console.error('Failed to watch Workspace content:', error))
      .then(refresh)
    signal.addEventListener('abort', () => {
      unsubscribe()
      // Watches are counted, so only one that began is ended. A deleted conversation refuses that, and does no harm.
      watched.then(() => api.unwatch(sessionId)).catch(() => {})
    })
  }

  private show(deliveries: DeliverySummary[], sessionId: string) {
    this.views = new Map(
      deliveries.map(delivery => {
        const key = JSON.stringify([sessionId, delivery])
        return [key, this.views.get(key) ?? workspaceContentDeliveryToArtifactView(delivery, sessionId)]
      }),
    )
    const artifacts = [...this.views.values()]
    if (shallow(artifacts, this.state.artifacts)) return
    this.set(next => {
      next.artifacts = artifacts
    })
  }
}

/** All calls that come while the work runs are answered by one more run after it. */
function oneAtATime(work: () => Promise<void>) {
  let isRunning = false
  let isWanted = false
  return async () => {
    isWanted = true
    if (isRunning) return
    isRunning = true
    while (isWanted) {
      isWanted = false
      await work()
    }
    isRunning = false
  }
}

import type { WorkspaceContentChangedEvent } from '../../../common/content/views'
import { pushes } from '../../../common/ipc/channels/pushes'
import type { ShellPage } from '../../../platform/desktop-shell/main'
import { pushToPage } from '../../desktop/push'

/** Which page wants to hear of which workspaces. Several views of a page may watch the same one. */
export class ContentWatchers {
  private readonly watchers = new Map<number, { page: ShellPage; workspaceCounts: Map<string, number> }>()

  watch(page: ShellPage, workspaceId: string): void {
    const watcher = this.watchers.get(page.id) ?? { page, workspaceCounts: new Map<string, number>() }
    watcher.workspaceCounts.set(workspaceId, (watcher.workspaceCounts.get(workspaceId) ?? 0) + 1)
    this.watchers.set(page.id, watcher)
  }

  unwatch(page: ShellPage, workspaceId: string): void {
    const counts = this.watchers.get(page.id)?.workspaceCounts
    const count = counts?.get(workspaceId) ?? 0
    if (count > 1) counts?.set(workspaceId, count - 1)
    else counts?.delete(workspaceId)
    if (counts?.size === 0) this.watchers.delete(page.id)
  }

  /** A page that has ended without unwatching is forgotten here. */
  push(change: WorkspaceContentChangedEvent): void {
    for (const [id, { page, workspaceCounts }] of this.watchers) {
      if (page.isDestroyed()) this.watchers.delete(id)
      else if (workspaceCounts.has(change.workspaceId)) pushToPage(page, pushes.workspaceContentChanged, change)
    }
  }
}

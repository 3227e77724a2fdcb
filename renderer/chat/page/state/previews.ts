import type { ArtifactView } from '../../../conversation/artifacts/artifact-view'
import { PageStore } from '../../../shell/stores/page-store'

interface PreviewsState {
  isSidebarOpen: boolean
  /** In the order in which they were first opened. */
  tabs: ArtifactView[]
  /** Null shows the list of files. */
  activeTabId: string | null
}

/** Whether the sidebar is open, and which files are looked at in it. */
export class PreviewsStore extends PageStore<PreviewsState> {
  constructor() {
    super({ isSidebarOpen: true, tabs: [], activeTabId: null })
  }

  setSidebarOpen(open: boolean) {
    this.set(next => {
      next.isSidebarOpen = open
    })
  }

  open(artifact: ArtifactView) {
    this.set(next => {
      const place = next.tabs.findIndex(({ id }) => id === artifact.id)
      // A new record each time: the file is read again, and comes forward also when its tab was the active one.
      next.tabs[place < 0 ? next.tabs.length : place] = { ...artifact }
      next.activeTabId = artifact.id
      next.isSidebarOpen = true
    })
  }

  activate(tabId: string | null) {
    this.set(next => {
      next.activeTabId = tabId
    })
  }

  revealList() {
    this.activate(null)
    this.setSidebarOpen(true)
  }

  close(tabId: string) {
    this.set(next => {
      const place = next.tabs.findIndex(({ id }) => id === tabId)
      if (place < 0) return
      next.tabs.splice(place, 1)
      if (next.activeTabId === tabId) next.activeTabId = (next.tabs[place] ?? next.tabs.at(-1))?.id ?? null
    })
  }

  closeAll() {
    this.set(next => {
      next.tabs = []
      next.activeTabId = null
    })
  }
}

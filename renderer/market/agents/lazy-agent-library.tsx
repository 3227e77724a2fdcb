/*
 * Loads the library page's code on demand, with a status line meanwhile.
 */
import { lazyView } from '../lazy-view'

export const AgentLibraryPage = lazyView(
  async () => (await import('./agent-library-page')).AgentLibraryPage,
  <p role="status" className="py-24 text-center text-muted-foreground">
    正在加载智能体…
  </p>,
)

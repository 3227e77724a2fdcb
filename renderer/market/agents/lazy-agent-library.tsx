import { lazyPages } from '../../shell/lazy-pages'
import { lazyView } from '../lazy-view'

export const AgentLibraryPage = lazyView(
  async () => (await lazyPages.agentLibrary()).AgentLibraryPage,
  <p role="status" className="py-24 text-center text-muted-foreground">
    正在加载智能体…
  </p>,
)

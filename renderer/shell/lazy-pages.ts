/** Pages whose code is fetched when they are first opened, and kept. The one place of `shell` that looks upwards. */
export const lazyPages = {
  chat: () => import('../chat/page/workspace-session-page'),
  agentLibrary: () => import('../market/agents/agent-library-page'),
  partnerManage: () => import('../partners/manage/workspace-manage-page'),
  flowEditor: () => import('../flow-editor'),
  settings: () => import('../settings/settings-area'),
}

/** Those that the menu leads to. */
const menuPages: (() => Promise<unknown>)[] = [lazyPages.chat, lazyPages.agentLibrary]

/** Fetches them ahead, so that they open at once. */
export function preloadAiSessionPage() {
  // Opening the page tries again, and says what went wrong.
  for (const load of menuPages) load().catch(() => {})
}

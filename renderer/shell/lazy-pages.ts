/** Pages whose code is fetched when they are first opened, and kept. The one place of `shell` that looks upwards. */
export const lazyPages = {
  chat: () => import('../chat/page/workspace-session-page'),
  flowEditor: () => import('../flow-editor'),
}

/** Those that the menu leads to. The agent library joins here with its page. */
const menuPages: (() => Promise<unknown>)[] = [lazyPages.chat]

/** Fetches them ahead, so that they open at once. */
export function preloadAiSessionPage() {
  // Opening the page tries again, and says what went wrong.
  for (const load of menuPages) load().catch(() => {})
}

/** The owner of embedded browser windows, as sessions use it. None is installed by the program itself. */
export interface BrowserPaneManager {
  setSessionPathResolver(resolve: (sessionId: string) => string | null): void
  /** Prepares the session's window before a tool uses it. */
  getOrCreateForSession(sessionId: string): unknown
  /** Shows that the agent has the window. */
  setAgentControl(sessionId: string, control: { displayName: string; intent?: string }): void
  clearVisualsForSession(sessionId: string): Promise<void>
  unbindAllForSession(sessionId: string): void
  destroyForSession(sessionId: string): void
}

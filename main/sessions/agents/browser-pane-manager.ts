/** A browser window in the list of all. */
export interface BrowserWindow {
  id: string
  title: string
  url: string
  /** The session that the window is locked to. */
  boundSessionId?: string
  ownerSessionId?: string
  /** The window shows that an agent has it. */
  agentControlActive: boolean
}

export interface BrowserWindowDetails {
  ownerType: string
  ownerSessionId?: string
  isVisible: boolean
  title: string
  currentUrl: string
}

type Options = Record<string, unknown>

/** What can be done on the page of a window. The results are for the tool that asked. */
interface PageOperations {
  navigate(instanceId: string, url: string): Promise<unknown>
  getAccessibilitySnapshot(instanceId: string): Promise<unknown>
  clickElement(instanceId: string, ref: string, options?: Options): Promise<unknown>
  clickAtCoordinates(instanceId: string, x: number, y: number): Promise<unknown>
  drag(instanceId: string, x1: number, y1: number, x2: number, y2: number): Promise<unknown>
  fillElement(instanceId: string, ref: string, value: string): Promise<unknown>
  typeText(instanceId: string, text: string): Promise<unknown>
  selectOption(instanceId: string, ref: string, value: string): Promise<unknown>
  setClipboard(instanceId: string, text: string): Promise<unknown>
  getClipboard(instanceId: string): Promise<unknown>
  screenshot(instanceId: string, options?: Options): Promise<unknown>
  screenshotRegion(instanceId: string, options?: Options): Promise<unknown>
  getConsoleLogs(instanceId: string, options?: Options): unknown
  getNetworkLogs(instanceId: string, options?: Options): unknown
  windowResize(instanceId: string, width: number, height: number): unknown
  waitFor(instanceId: string, options?: Options): Promise<unknown>
  sendKey(instanceId: string, options?: Options): Promise<unknown>
  getDownloads(instanceId: string, options?: Options): Promise<unknown>
  uploadFile(instanceId: string, ref: string, filePaths: string[]): Promise<unknown>
  scroll(instanceId: string, direction: string, amount?: number): Promise<unknown>
  goBack(instanceId: string): Promise<unknown>
  goForward(instanceId: string): Promise<unknown>
  evaluate(instanceId: string, expression: string): Promise<unknown>
  detectSecurityChallenge(instanceId: string): Promise<unknown>
}

/** The owner of embedded browser windows, as sessions use it. None is installed by the program itself. */
export interface BrowserPaneManager extends PageOperations {
  setSessionPathResolver(resolve: (sessionId: string) => string | null): void
  /** Gives the id of a window of the session, which is made when there is none. */
  createForSession(sessionId: string, options: { show: false }): string
  /** Shows and focuses the session's bound window, and gives its id. */
  focusBoundForSession(sessionId: string): string
  /** Prepares the session's window before a tool uses it. */
  getOrCreateForSession(sessionId: string): unknown
  getInstance(instanceId: string): BrowserWindowDetails | undefined
  listInstances(): BrowserWindow[]
  bindSession(instanceId: string, sessionId: string): void
  focus(instanceId: string): void
  hide(instanceId: string): void
  destroyInstance(instanceId: string): void
  /** Shows that the agent has the window. */
  setAgentControl(sessionId: string, control: { displayName: string; intent?: string }): void
  clearAgentControl(sessionId: string): void
  clearAgentControlForInstance(instanceId: string, sessionId: string): { released: boolean; reason?: string }
  clearVisualsForSession(sessionId: string): Promise<void>
  unbindAllForSession(sessionId: string): void
  destroyForSession(sessionId: string): void
}

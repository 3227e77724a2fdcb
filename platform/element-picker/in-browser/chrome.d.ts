/** The few calls of Chrome's extension API that the picker makes. */
declare const chrome: {
  runtime: {
    getURL(path: string): string
    sendMessage(message: unknown): Promise<unknown>
    /**
     * With `never` as the message type, a listener may declare whatever message type it expects.
     * The answer is `unknown` because Chrome looks at what a listener returns: `true` keeps the
     * channel open for a later answer.
     */
    onMessage: ChromeEvent<
      [message: never, sender: { tab?: { id?: number }; documentId: string }, answer: (value: unknown) => void],
      unknown
    >
    onStartup: ChromeEvent<[]>
    onInstalled: ChromeEvent<[]>
  }
  tabs: {
    sendMessage(tab: number, message: unknown): Promise<unknown>
    onRemoved: ChromeEvent<[tab: number]>
  }
  webNavigation: {
    onCommitted: ChromeEvent<
      [details: { tabId: number; frameId: number; documentId: string; transitionQualifiers: string[] }]
    >
  }
}

/**
 * Listeners return nothing unless the event names an answer type.
 */
interface ChromeEvent<Arguments extends unknown[], Answer = void> {
  addListener(listener: (...values: Arguments) => Answer): void
}

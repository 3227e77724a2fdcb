import type { ConsoleMessage, Page, Request } from 'playwright-core'
import { PAGE_ORIGIN } from '../common/app-constants'

/** A page's socket to the main process may break at any time. The page makes a new one, and Chromium logs each try. */
const LOST_SOCKET = `WebSocket connection to '${PAGE_ORIGIN.replace('http', 'ws')}/?key=`

const FAILED_OR_REFUSED = /failed|refused|not allowed|Content Security Policy|CORS|sandboxed/i

/** Chromium's own parts, such as its PDF viewer. */
const NOT_OURS = /\(chrome(-extension|-untrusted)?:\/\/\S*\)$/

/** What Chromium says when the frame of an outside document holds back a script, a form or something from the network. */
export const HELD_BACK_IN_FRAME = /^(Blocked |.* violates the following Content Security Policy).*\(about:srcdoc\)$/s

/** The page may be asking about a conversation at the moment when somebody deletes it. */
export const CONVERSATION_GONE = /Session (\S+ )?not found/

/** What goes wrong in a journey's pages: errors that nobody caught, and errors in the console. */
export class PageErrors {
  private readonly uncaught: string[] = []
  private readonly logged: string[] = []
  private readonly provoked: (string | RegExp)[] = [LOST_SOCKET, NOT_OURS]

  /** Hears the page until the returned function is called. */
  watch(page: Page): () => void {
    // Chromium breaks off the requests of a document that is being replaced, which may still live to say so.
    let replacement: Request | undefined
    page.on('request', request => {
      if (request.isNavigationRequest() && isOfMainFrame(request, page)) replacement = request
    })
    page.on('requestfailed', request => {
      if (request === replacement) replacement = undefined
    })
    page.on('domcontentloaded', () => {
      replacement = undefined
    })
    const onUncaught = (error: Error) => this.uncaught.push(String(error.stack))
    const onLogged = (message: ConsoleMessage) => {
      if (isError(message) && !replacement) this.logged.push(`${message.text()} (${message.location().url})`)
    }
    page.on('pageerror', onUncaught).on('console', onLogged)
    return () => void page.off('pageerror', onUncaught).off('console', onLogged)
  }

  /**
   * Names console errors that the journey provokes, by a part of "text (address)". They are allowed from its beginning
   * to its end and need not come, so it never matters when one arrives.
   */
  allow(...provoked: (string | RegExp)[]): void {
    this.provoked.push(...provoked)
  }

  get unexpected(): string[] {
    const isProvoked = (text: string) =>
      this.provoked.some(part => (typeof part === 'string' ? text.includes(part) : part.test(text)))
    return [...this.uncaught, ...this.logged.filter(text => !isProvoked(text))]
  }
}

/**
 * The page's own, and Chromium's about what failed or was refused. Its other notices, which have no arguments either,
 * come and go with its timing, such as that it asked nobody before it left a page that was still untouched.
 */
const isError = (message: ConsoleMessage): boolean =>
  message.type() === 'error' && (message.args().length > 0 || FAILED_OR_REFUSED.test(message.text()))

/** A new window's first request has no frame yet. */
function isOfMainFrame(request: Request, page: Page): boolean {
  try {
    return request.frame() === page.mainFrame()
  } catch {
    return false
  }
}

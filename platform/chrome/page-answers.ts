import type { Frame, Page, Request } from 'playwright-core'

/** A page is asked for a sign of life when an answer takes longer. A slow script gives one, an endless one never. */
const PATIENCE_MS = 3_000
const SIGN_OF_LIFE_MS = 10_000
/** From the moment that a site is asked for the next page until it answers, Chrome hands no question to the old one. */
const NEXT_PAGE_MS = 60_000

const CRASHED = '网页崩溃了'
const SILENT = '网页没有反应：它的脚本停不下来，或者有窗口在等人处理'
const UNANSWERED = '网站一直没有回答'

/** The tab is of no more use. Whoever works in it goes on in another. */
export class LostPage extends Error {}

interface Questions {
  hasCrashed: boolean
  /** For the page that comes next, as long as the site has not answered. */
  request?: Request
  /** As long as a sign of life is owed. */
  silentFrames: Set<Frame>
  lose: Set<(loss: LostPage) => void>
}

const questionsOf = new WeakMap<Page, Questions>()

/** To be called before the page can crash, or its crash goes unnoticed. */
export function watchPage(page: Page): Questions {
  const known = questionsOf.get(page)
  if (known) return known
  const questions: Questions = { hasCrashed: false, silentFrames: new Set(), lose: new Set() }
  questionsOf.set(page, questions)
  page.once('crash', () => {
    questions.hasCrashed = true
    for (const lose of questions.lose) lose(new LostPage(CRASHED))
  })
  const end = (request: Request) => {
    if (request === questions.request) questions.request = undefined
  }
  page.on('request', request => {
    if (request.isNavigationRequest() && request.frame() === page.mainFrame()) questions.request = request
  })
  page.on('response', response => end(response.request())).on('requestfailed', end)
  return questions
}

export function lossOf(page: Page): LostPage | undefined {
  const { hasCrashed, silentFrames } = watchPage(page)
  if (hasCrashed) return new LostPage(CRASHED)
  return silentFrames.size > 0 ? new LostPage(SILENT) : undefined
}

/**
 * Everything that is asked of a page or done in it goes through here, since the library itself may wait for ever. It ends
 * with the page's answer, or with a `LostPage`.
 */
export function answerOf<Answer>(frame: Frame, ask: () => Promise<Answer>): Promise<Answer> {
  const page = frame.page()
  const loss = lossOf(page)
  if (loss) return Promise.reject(loss)
  const questions = watchPage(page)
  const { lose, silentFrames } = questions
  return new Promise((resolve, reject) => {
    let timer = setTimeout(askForLife, PATIENCE_MS)
    function end() {
      clearTimeout(timer)
      lose.delete(fail)
    }
    function fail(error: unknown) {
      end()
      reject(error)
    }
    function giveUp(askedAt: number) {
      const { request } = questions
      if (request && Date.now() - askedAt < NEXT_PAGE_MS) {
        timer = setTimeout(giveUp, PATIENCE_MS, askedAt)
        return
      }
      silentFrames.add(frame)
      fail(new LostPage(request ? UNANSWERED : SILENT))
    }
    function askForLife() {
      timer = setTimeout(giveUp, SIGN_OF_LIFE_MS, Date.now())
      // A frame that has gone can't be asked, and the question itself ends with that.
      void frame
        .evaluate('1')
        .catch(() => {})
        .then(() => {
          silentFrames.delete(frame)
          if (!lose.has(fail)) return
          clearTimeout(timer)
          timer = setTimeout(askForLife, PATIENCE_MS)
        })
    }
    lose.add(fail)
    ask().then(answer => {
      end()
      resolve(answer)
    }, fail)
  })
}

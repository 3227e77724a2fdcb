import type { Page } from 'playwright-core'
import { belowItem } from '../../../common/apps/flow-steps'
import { type ElementResult, findByXPath } from '../../chrome/page-actions'
import type { RunContext } from './run-context'
import { resolveText } from './texts'

const LOOK_SECONDS = 10
const LOOK_EVERY_SECONDS = 0.1

/** Where an element is looked for. */
export interface Place {
  page: Page
  xpath: string
  iframe: boolean
}

export async function placeOf(run: RunContext, xpath: string, iframe: boolean, fromItem: boolean): Promise<Place> {
  const own = (await resolveText(xpath, run)).trim()
  const { item } = run
  if (!fromItem || !item?.xpath) return { page: run.page, xpath: own, iframe }
  return { page: item.page, xpath: belowItem(item.xpath, own), iframe: iframe || item.iframe }
}

export const findOnce = async ({ page, xpath, iframe }: Place): Promise<ElementResult | null> =>
  xpath ? findByXPath(page, xpath, iframe) : null

export const find = async (run: RunContext, place: Place): Promise<ElementResult | null> =>
  place.xpath ? lookFor(run, () => findOnce(place)) : null

/** Pages build themselves after they have loaded. The blank page of a dead address doesn't. */
export async function lookFor<Found>(
  run: RunContext,
  look: () => Promise<Found | null>,
  seconds = LOOK_SECONDS,
): Promise<Found | null> {
  const deadline = Date.now() + seconds * 1000
  for (;;) {
    const found = await look()
    if (found !== null || Date.now() >= deadline || run.tabs.isUnreachable) return found
    await run.wait(LOOK_EVERY_SECONDS)
  }
}

/** The element that the nearest loop is at. */
export async function findItem(run: RunContext): Promise<ElementResult> {
  const element = run.item && (await findOnce(run.item))
  if (!element) throw new Error('当前循环项不是网页上的元素，或者已经不在了')
  return element
}

export const visibleText = ({ locator }: ElementResult): Promise<string> =>
  // biome-ignore lint/performance/useDomNodeTextContent: conditions are about what a person sees
  locator.evaluate(element => String(element.innerText ?? element.textContent))

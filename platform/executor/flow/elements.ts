import { belowItem, partOfLine } from '../../../common/apps/flow-steps'
import type { StepTarget } from '../../../common/apps/step-kinds'
import { type ElementResult, visibleText } from '../../chrome/page-actions'
import { MissingElement, type Place, type StepHost } from './run-context'
import { resolveText } from './texts'

export async function placeOf(host: StepHost, { xpath, iframe, fromItem }: StepTarget): Promise<Place> {
  const own = (await resolveText(xpath, host)).trim()
  const { item } = host
  if (!fromItem || !item?.xpath) return { page: host.tabs.page, xpath: own, iframe }
  return { page: item.page, xpath: belowItem(item.xpath, own), iframe: iframe || item.iframe }
}

export const find = async (host: StepHost, place: Place): Promise<ElementResult | null> =>
  place.xpath ? host.lookFor(() => host.findOnce(place)) : null

export async function findOrFail(host: StepHost, place: Place): Promise<ElementResult> {
  const element = await find(host, place)
  if (!element) throw new MissingElement(place.xpath)
  return element
}

/** The element that the nearest loop is at. */
export async function findItem(host: StepHost): Promise<ElementResult> {
  const element = host.item && (await host.findOnce(host.item))
  if (!element) throw new Error('当前循环项不是网页上的元素，或者已经不在了')
  return element
}

/** In a loop over elements, that is the element's own text. */
export const loopText = async (host: StepHost, index: number): Promise<string> =>
  partOfLine(host.item?.text ?? (await visibleText(await findItem(host))), index)

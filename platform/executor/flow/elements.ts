import { isByPosition } from '../../../common/apps/element-paths'
import { belowItem, partOfLine } from '../../../common/apps/flow-steps'
import type { StepTarget } from '../../../common/apps/step-kinds'
import { type ElementResult, visibleText } from '../../chrome/page-actions'
import { MissingElement, type Place, type StepHost } from './run-context'
import { resolveText } from './texts'

/** So long an element is looked for under the step's own XPath alone: a page that builds itself may not have it yet. */
const FIRST_SECONDS = 3
const OTHERS_SECONDS = 7

export async function placeOf(host: StepHost, { xpath, iframe, fromItem, others }: StepTarget): Promise<Place> {
  const own = (await resolveText(xpath, host)).trim()
  const { item } = host
  if (!fromItem || !item?.xpath) return { page: host.tabs.page, xpath: own, iframe, others }
  return { page: item.page, xpath: belowItem(item.xpath, own), iframe: iframe || item.iframe }
}

export interface Found {
  element: ElementResult
  /** With the XPath that has led to it. */
  place: Place
}

/** The element under the first of its XPaths that leads anywhere. The log tells which. */
export async function locate(host: StepHost, place: Place): Promise<Found | null> {
  const { xpath, others = [] } = place
  if (!xpath) return null
  const under =
    (...paths: string[]) =>
    async () => {
      for (const path of paths) {
        const there = { ...place, xpath: path, others: [] }
        const element = await host.findOnce(there)
        if (element) return { element, place: there }
      }
      return null
    }
  if (others.length === 0) return host.lookFor(under(xpath))
  const allPaths = [xpath, ...others].join('\n')
  const before = host.foundUnder.get(allPaths)
  const own = await host.lookFor(under(...(before ? [before] : []), xpath), FIRST_SECONDS)
  if (own) return own

  const lasting = others.filter(path => !isByPosition(path))
  const found =
    (await host.lookFor(under(xpath, ...lasting), OTHERS_SECONDS)) ?? (await under(...others.filter(isByPosition))())
  if (!found || found.place.xpath === xpath) return found
  host.foundUnder.set(allPaths, found.place.xpath)
  if (isByPosition(found.place.xpath))
    host.warn(`网页变了：找不到 ${xpath}，用了原来位置上的元素，请核对它是不是要找的`)
  else host.log(`找不到 ${xpath}，改用 ${found.place.xpath}`)
  return found
}

export async function locateOrFail(host: StepHost, place: Place): Promise<Found> {
  const found = await locate(host, place)
  if (!found) throw new MissingElement(place.xpath)
  return found
}

export const find = async (host: StepHost, place: Place): Promise<ElementResult | null> =>
  (await locate(host, place))?.element ?? null

export const findOrFail = async (host: StepHost, place: Place): Promise<ElementResult> =>
  (await locateOrFail(host, place)).element

/** The element that the nearest loop is at. */
export async function findItem(host: StepHost): Promise<ElementResult> {
  const element = host.item && (await host.findOnce(host.item))
  if (!element) throw new Error('当前循环项不是网页上的元素，或者已经不在了')
  return element
}

/** In a loop over elements, that is the element's own text. */
export const loopText = async (host: StepHost, index: number): Promise<string> =>
  partOfLine(host.item?.text ?? (await visibleText(await findItem(host))), index)

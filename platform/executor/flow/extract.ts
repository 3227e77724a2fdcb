/*
 * Reads one field of a row and gives it back as text. Sources that need no element are asked
 * directly, unless the field has scripts around it; the others first have to find their element,
 * or are found and read by a single question to the page. `extractField` turns failures and absent
 * parts into the field's default, and `readField` keeps the order of script before, value,
 * picture, script after.
 */
import { writeFile } from 'node:fs/promises'
import type { Page } from 'playwright-core'
import { textOf } from '../../../common/apps/flow-steps'
import { type StepField, targetOfField } from '../../../common/apps/step-kinds'
import { isWebAddress } from '../../../common/web-address'
import {
  ask,
  type ElementResult,
  framesOf,
  noMatchUnlessInvalid,
  pageTitle,
  pictureOf,
} from '../../chrome/page-actions'
import { pathInPage } from '../../chrome/xpath'
import { runCommand } from './commands'
import { locate, placeOf } from './elements'
import { RunFailure } from './interruptions'
import { AbsentPart, MissingElement, type Place, type StepHost } from './run-context'
import { runPageScript, runSideScript } from './scripts'
import { resolveText } from './texts'

/**
 * The order counts: `contentType <= OWN_TEXT` stands for the two text kinds, the only ones for
 * which `nodeType` matters.
 */
const ContentType = {
  TEXT: 0,
  OWN_TEXT: 1,
  INNER_HTML: 2,
  OUTER_HTML: 3,
  BACKGROUND: 4,
  PAGE_ADDRESS: 5,
  PAGE_TITLE: 6,
  SCREENSHOT: 7,
  PICTURE_TEXT: 8,
  SCRIPT: 9,
  OPTION_VALUE: 10,
  OPTION_LABEL: 11,
  COMMAND: 12,
  PYTHON: 13,
  ATTRIBUTE: 14,
  CONSTANT: 15,
} as const

const NodeType = { LINK_ADDRESS: 2, FORM_VALUE: 3, PICTURE_ADDRESS: 4 } as const

const WITHOUT_ELEMENT: Record<number, (host: StepHost, field: StepField) => unknown> = {
  [ContentType.PAGE_ADDRESS]: ({ tabs }) => tabs.address,
  [ContentType.PAGE_TITLE]: ({ tabs }) => pageTitle(tabs.page),
  [ContentType.COMMAND]: ({ run }, { JS, JSWaitTime }) => runCommand(run, JS, JSWaitTime),
  [ContentType.PYTHON]: ({ run }, { JS, JSWaitTime }) => run.python.evaluate(JS, JSWaitTime),
  [ContentType.CONSTANT]: (host, { JS }) => resolveText(JS, host),
}

/**
 * These work on an element handle, so `readField` finds the element before it calls them.
 */
const FROM_ELEMENT: Record<number, (host: StepHost, field: StepField, element: ElementResult) => Promise<unknown>> = {
  [ContentType.SCRIPT]: (host, { JS, JSWaitTime }, element) => runPageScript(host, element, JS, JSWaitTime),
  async [ContentType.SCREENSHOT]({ run }, { name }, element) {
    const picture = await pictureOf(element)
    // The field's value is what `add` answers, not the picture itself.
    return run.folder.add(`${name}.png`, '元素截图', path => writeFile(path, picture))
  },
  [ContentType.PICTURE_TEXT]: async ({ run }, _field, element) =>
    run.pictures.readPictureText(await pictureOf(element)),
}

// Expressions over `node`. The page finds and reads it in one question, which is what keeps long lists fast.
const IN_PAGE: Record<number, string> = {
  [ContentType.TEXT]: 'node.innerText ?? node.textContent',
  [ContentType.OWN_TEXT]: '[...node.childNodes].filter(part => part.nodeType === 3).map(part => part.data).join("")',
  [ContentType.INNER_HTML]: 'node.innerHTML',
  [ContentType.OUTER_HTML]: 'node.outerHTML',
  [ContentType.BACKGROUND]: '/url\\("([^"]*)"\\)/.exec(getComputedStyle(node).backgroundImage)?.[1]',
  [ContentType.OPTION_VALUE]: 'node.selectedOptions?.[0]?.value',
  [ContentType.OPTION_LABEL]: 'node.selectedOptions?.[0]?.label',
  [ContentType.ATTRIBUTE]: 'node.getAttribute(attribute)',
}

/**
 * A link is first sought at the node and around it, then inside it. So a `span` within a link and
 * a `div` that holds one both give an address.
 */
const BY_NODE_TYPE: Record<number, string> = {
  [NodeType.LINK_ADDRESS]: '(node.closest("a[href], area[href]") ?? node.querySelector("a[href]"))?.href',
  [NodeType.FORM_VALUE]: 'node.value',
  [NodeType.PICTURE_ADDRESS]: 'node.currentSrc || node.src || node.querySelector("img")?.src',
}

/** The field's value as a text; its `default` when the element is missing or the reading fails. */
export async function extractField(host: StepHost, field: StepField): Promise<string> {
  const { name, relativeXPath, relative } = field
  const value = await host.attempt(`字段“${name}”`, async () => {
    try {
      const read = await readField(host, field)
      // An empty text marks a field that was read at least once. It replaces a path noted by an
      // earlier row, and keeps later absences from being noted.
      if (relative) host.absentParts.set(name, '')
      return read
    } catch (error) {
      if (!(error instanceof AbsentPart)) throw error
      if (!host.absentParts.has(name)) host.absentParts.set(name, relativeXPath)
      // Returned and not thrown, so that `attempt` does not take a part missing from one row for a
      // failure. The default is used all the same.
      return undefined
    }
  })
  // An element that is there but empty gives an empty text, not the default.
  if (value === undefined || value === null) return field.default
  const text = textOf(value).trim()
  if (field.splitLine) return text
  // Joins the lines and drops blank ones: "Price\n\n 12" becomes "Price 12".
  return text
    .split(/[\r\n]+/)
    .map(line => line.trim())
    .filter(Boolean)
    .join(' ')
}

async function readField(host: StepHost, field: StepField): Promise<unknown> {
  const { contentType, name } = field
  const withoutElement = WITHOUT_ELEMENT[contentType]
  const fromElement = FROM_ELEMENT[contentType]
  const hasScripts = (field.beforeJS + field.afterJS).trim() !== ''
  if (withoutElement && !hasScripts) return withoutElement(host, field)

  const place = await placeOf(host, targetOfField(field))
  // Looks once without waiting, which is enough for a page that is ready. Only if that finds
  // nothing does `locate` wait and try the other XPaths, and `once` then runs again at the place
  // that worked. It may still answer null there, if the element has gone in between, and that
  // counts as missing.
  const look = async <Found>(once: (place: Place) => Promise<Found | null>): Promise<Found> => {
    const first = place.xpath ? await once(place) : null
    // With its item there, a field that is absent stays so. Waiting would cost every row of the list its ten seconds.
    if (first === null && field.relative && host.item && (await host.findOnce(host.item)))
      throw new AbsentPart(place.xpath)
    const there = first === null ? await locate(host, place) : null
    const found = first ?? (there && (await once(there.place)))
    if (found === null) throw new MissingElement(place.xpath)
    return found
  }

  let element: ElementResult | null = null
  // Here the element only serves the scripts, so it is not waited for and may stay null.
  if (withoutElement) element = await host.findOnce(place)
  else if (fromElement || hasScripts) element = await look(there => host.findOnce(there))
  // Has to run before the value is read, since the script may change what the page shows. A field
  // read by `readInPage` is looked up anew afterwards.
  await runSideScript(host, 'beforeJS', field, `字段“${name}”`, element)
  let value: unknown
  if (withoutElement) value = await withoutElement(host, field)
  else if (fromElement && element) value = await fromElement(host, field, element)
  else value = await look(there => readInPage(there, field))
  // The picture has its own `attempt`, so a failed download costs the file but not the address
  // already read.
  if (value && field.downloadPic && field.nodeType === NodeType.PICTURE_ADDRESS && contentType <= ContentType.OWN_TEXT)
    await host.attempt(`字段“${name}”的图片`, () => savePicture(host, name, String(value)))
  await runSideScript(host, 'afterJS', field, `字段“${name}”`, element)
  return value
}

async function readInPage({ page, xpath, iframe }: Place, field: StepField): Promise<string | null> {
  const { contentType, nodeType, JS } = field
  // With `contentType` 0 and `nodeType` 2 the link's address is read. With `contentType` 2 the
  // same `nodeType` is ignored and the inner HTML is read.
  const expression = (contentType <= ContentType.OWN_TEXT && BY_NODE_TYPE[nodeType]) || IN_PAGE[contentType]
  if (!expression) throw new RunFailure(`不认识的采集内容类型 ${contentType}`)
  // An XPath may also end at a text or an attribute.
  const question = `((xpath, attribute) => {
    const node = document.evaluate(xpath, document, null, 9).singleNodeValue
    return node && String((node.nodeType === 1 ? ${expression} : node.textContent) ?? '')
  })(${pathInPage(xpath)}, ${JSON.stringify(JS.trim())})`
  // Null means that the frame has no such node, and the next one is asked. A node without a value
  // answers an empty text, which ends the search.
  for (const frame of framesOf(page, iframe)) {
    const value = await ask<string | null>(frame, question).catch(error => noMatchUnlessInvalid(error, xpath))
    if (value !== null) return value
  }
  return null
}

async function savePicture({ run }: StepHost, name: string, address: string): Promise<void> {
  const { type, bytes } = await fetchPicture(run.page, address)
  // "image/svg+xml" gives "svg". A missing type, or one not in the list, gives "img".
  const ending = /^image\/(png|jpeg|gif|webp|avif|bmp|svg)/.exec(type ?? '')?.[1] ?? 'img'
  await run.folder.add(`${name}.${ending}`, '下载的图片', path => writeFile(path, bytes))
}

async function fetchPicture(page: Page, address: string): Promise<{ type?: string | null; bytes: Buffer }> {
  if (address.startsWith('data:')) {
    // The address holds the picture itself, so Node decodes it without asking a server.
    const reply = await fetch(address)
    return { type: reply.headers.get('content-type'), bytes: Buffer.from(await reply.arrayBuffer()) }
  }
  if (!isWebAddress(address)) throw new Error('这种图片地址无法下载')
  // With the browser's cookies, and from its page: many sites give their pictures to nobody else.
  const reply = await page.request.get(address, { headers: { referer: new URL('/', page.url()).href } })
  try {
    if (!reply.ok()) throw new Error(`网站回答 ${reply.status()}`)
    return { type: reply.headers()['content-type'], bytes: await reply.body() }
  } finally {
    // Playwright keeps the body in memory until it is disposed of, so this runs after a failure
    // too. The `await` on `body()` makes sure the bytes are read by then.
    await reply.dispose()
  }
}

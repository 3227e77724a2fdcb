import { setTimeout as pause } from 'node:timers/promises'
import type { ElementHandle, Frame, Locator, Page } from 'playwright-core'
import { answerOf, LostPage } from './page-answers'
import { pathInPage } from './xpath'

export interface ElementResult {
  locator: Locator
  frame: Frame
  page: Page
}

export type ClickType = 'click' | 'double' | 'newTab' | 'script'

const CLICK_MS = 5_000
const FORCED_CLICK_MS = 3_000
const FORCED_HIDDEN_CLICK_MS = 2_000
/** Longer texts are put in at once. */
const LONGEST_TYPED = 200
/** Sites wait for a pause in the typing before they change their suggestions. Until then a click would hit an old one. */
const SUGGESTING_MS = 500
const REACTION_MS = 100
const PREVIEW_MS = 30_000
const STATE_MS = 1_000
const DISABLED = '它在网页上是灰色的，现在不能用'

/** What a page answers to an expression. Steps and trial runs ask pages only here and in the functions below. */
export const ask = <Answer>(frame: Frame, question: string): Promise<Answer> =>
  answerOf(frame, () => frame.evaluate<Answer>(question))

/** The frames in which an element is looked for, the main frame first. */
export const framesOf = (page: Page, iframe: boolean): Frame[] => (iframe ? page.frames() : [page.mainFrame()])

/** The first match as the page stands now. Only an XPath that can't be read fails. */
export async function findByXPath(page: Page, xpath: string, iframe: boolean): Promise<ElementResult | null> {
  for (const frame of framesOf(page, iframe)) {
    const question = `(path => document.evaluate(path, document, null, 7).snapshotLength > 0 ? path : null)(${pathInPage(xpath)})`
    const path = await ask<string | null>(frame, question).catch(error => noMatchUnlessInvalid(error, xpath))
    if (path !== null) return { locator: frame.locator(`xpath=${path}`).first(), frame, page }
  }
  return null
}

export const countMatches = (frame: Frame, xpath: string): Promise<number> =>
  ask<number>(frame, `document.evaluate(${pathInPage(xpath)}, document, null, 7).snapshotLength`).catch(
    error => noMatchUnlessInvalid(error, xpath) ?? 0,
  )

/** One item of a list and its neighbours, by the beginnings of their texts. */
export interface ItemsAround {
  count: number
  before?: string
  here?: string
  next?: string
}

export async function itemsAround(frame: Frame, xpath: string, number: number): Promise<ItemsAround> {
  const question = `(found => {
    const text = index => found.snapshotItem(index)?.textContent.slice(0, 200)
    const [before, here, next] = [${number - 2}, ${number - 1}, ${number}].map(text)
    return { count: found.snapshotLength, before, here, next }
  })(document.evaluate(${pathInPage(xpath)}, document, null, 7))`
  const items = await ask<ItemsAround>(frame, question).catch(error => noMatchUnlessInvalid(error, xpath))
  return items ?? { count: 0 }
}

/** A frame that is just leaving its page fails every question. That is no more than "not there". */
export function noMatchUnlessInvalid(error: unknown, xpath: string): null {
  if (error instanceof LostPage) throw error
  if (/Failed to execute 'evaluate' on 'Document'/.test(String(error))) throw new Error(`XPath 写法有误：${xpath}`)
  return null
}

export const visibleText = ({ locator, frame }: ElementResult): Promise<string> =>
  // biome-ignore lint/performance/useDomNodeTextContent: conditions are about what a person sees
  answerOf(frame, () => locator.evaluate(element => String(element.innerText ?? element.textContent)))

/** Whether a click, say, has not led away from it. */
export const isThere = ({ locator, frame }: ElementResult): Promise<boolean> =>
  answerOf(frame, async () => (await locator.count().catch(() => 0)) > 0)

export const isShown = ({ locator, frame }: ElementResult): Promise<boolean> =>
  answerOf(frame, () => locator.isVisible())

/** Whether it belongs to a greyed control. What only calls itself disabled may still take a click. */
export const isDisabled = ({ locator, frame }: ElementResult): Promise<boolean> =>
  answerOf(frame, () =>
    locator
      .evaluate(element => element.closest(':is(button, input, select, textarea):disabled') !== null, undefined, {
        timeout: STATE_MS,
      })
      .catch(() => false),
  )

export const pageTitle = (page: Page): Promise<string> => answerOf(page.mainFrame(), () => page.title())

export const pictureOf = ({ locator, frame }: ElementResult): Promise<Buffer> =>
  answerOf(frame, () => locator.screenshot())

export const hover = ({ locator, frame }: ElementResult): Promise<void> =>
  answerOf(frame, () => locator.hover({ force: true }))

/** Without a click count the mouse only moves there. */
export const pointAt = (page: Page, { x, y }: { x: number; y: number }, clickCount = 0): Promise<void> =>
  answerOf(page.mainFrame(), () => (clickCount > 0 ? page.mouse.click(x, y, { clickCount }) : page.mouse.move(x, y)))

export async function pageText(page: Page, iframe: boolean): Promise<string> {
  const texts = framesOf(page, iframe).map(frame =>
    ask<string>(frame, 'document.body?.innerText').catch(error => noMatchUnlessInvalid(error, '') ?? ''),
  )
  return (await Promise.all(texts)).join('\n')
}

/**
 * Clicks as a person would, and else by an event on the element itself: the mouse would hit whatever covers it. Fails only
 * when every way has.
 */
export async function clickElement(element: ElementResult, type: ClickType = 'click'): Promise<void> {
  const { locator, page, frame } = element
  // An event on it would pass for a click, and change nothing.
  for (const deadline = Date.now() + CLICK_MS; await isDisabled(element); await pause(REACTION_MS))
    if (Date.now() > deadline) throw new Error(DISABLED)
  const newTab = type === 'newTab'
  const withMouse = (force: boolean, timeout: number) => () => {
    // Waiting for the page that follows would count a slow site as a failed click, and click again.
    const options = { force, timeout, noWaitAfter: true, modifiers: newTab ? ['ControlOrMeta' as const] : [] }
    return type === 'double' ? locator.dblclick(options) : locator.click(options)
  }
  const byEvent = () => {
    const keys = { [process.platform === 'darwin' ? 'metaKey' : 'ctrlKey']: newTab }
    return locator.dispatchEvent(type === 'double' ? 'dblclick' : 'click', keys, { timeout: FORCED_CLICK_MS })
  }
  const byMethod = () => locator.evaluate(element => element.click(), undefined, { timeout: FORCED_CLICK_MS })

  if (type === 'script') return firstThatWorks(page, frame, [byMethod, byEvent])
  if (await isShown(element))
    return firstThatWorks(page, frame, [withMouse(false, CLICK_MS), byEvent, withMouse(true, FORCED_CLICK_MS)])
  return firstThatWorks(page, frame, [byEvent, byMethod, withMouse(true, FORCED_HIDDEN_CLICK_MS)])
}

async function firstThatWorks(page: Page, frame: Frame, ways: (() => Promise<unknown>)[]): Promise<void> {
  // A click that opens a dialog has arrived, though it doesn't return while the dialog is open.
  let hasArrived = false
  const onDialog = () => {
    hasArrived = true
  }
  page.on('dialog', onDialog)
  try {
    for (const way of ways) {
      try {
        await answerOf(frame, way)
        return
      } catch (error) {
        if (hasArrived || page.isClosed()) return
        if (way === ways.at(-1)) throw error
        // One that keeps the page busy for ever has arrived, too.
        const noLife = await ask(frame, '1').catch(error => error)
        if (noLife instanceof LostPage) throw noLife
      }
    }
  } finally {
    page.off('dialog', onDialog)
  }
}

/** `<enter>` anywhere in a text asks for the key after it. */
export function splitEnter(marked: string): { text: string; enter: boolean } {
  const text = marked.replace(/<enter>/gi, '')
  return { text, enter: text !== marked }
}

/** Puts the text in place of the element's own. */
export async function fillElement(
  { locator: found, frame }: ElementResult,
  text: string,
  enter: boolean,
): Promise<void> {
  const locator = await answerOf(frame, () => boxIn(found))
  try {
    await answerOf(frame, () => typeInto(locator, text))
  } catch (error) {
    throw (await whyClosed({ locator, frame })) ?? error
  }
  if (enter) await answerOf(frame, () => locator.press('Enter', { noWaitAfter: true }))
}

/** No XPath leads into a web component, so the flow names the whole of it. */
const boxIn = async (locator: Locator): Promise<Locator> =>
  (await locator.evaluate(element => element.shadowRoot?.querySelector('input, textarea') != null))
    ? locator.locator('css=input, textarea').first()
    : locator

/** Why a person couldn't change this element either. */
async function whyClosed({ locator, frame }: Pick<ElementResult, 'locator' | 'frame'>): Promise<Error | undefined> {
  const is = (state: Promise<boolean>) => state.catch(() => undefined)
  const [isVisible, isEnabled, isEditable] = await answerOf(frame, () =>
    Promise.all([
      is(locator.isVisible()),
      is(locator.isEnabled({ timeout: STATE_MS })),
      is(locator.isEditable({ timeout: STATE_MS })),
    ]),
  )
  if (isVisible === false) return new Error('它在网页上没有显示出来，可能要先点开它，或者改选看得见的那一个')
  if (isEnabled === false) return new Error(DISABLED)
  return isEditable === false ? new Error('这里是只读的，不能输入文字') : undefined
}

/** Sites suggest, check and format by the keys that they hear. */
async function typeInto(locator: Locator, text: string): Promise<void> {
  // A line break or a tab would be a key that sends the form or leaves the box.
  const hasKeys = text.length <= LONGEST_TYPED && !/\p{Cc}/u.test(text) && (await locator.evaluate(takesKeys))
  await locator.fill(hasKeys ? '' : text)
  if (hasKeys) {
    await locator.pressSequentially(text)
    // A box with a mask moves the cursor by itself, and may take the keys at the wrong places.
    if (await locator.evaluate(holdsOther, text)) await locator.fill(text)
  }
  // No keyboard has a key for a Chinese character. Of an input method, pages hear this one.
  if (text && !(hasKeys && /[ -~]$/.test(text)))
    for (const event of ['keydown', 'keyup']) await locator.dispatchEvent(event, { key: 'Process', keyCode: 229 })
  if (text && (await locator.evaluate(suggests))) await pause(SUGGESTING_MS)
}

/** Spaces and signs may be the site's, and a shorter text means that it has made something else of the keys. */
function holdsOther({ value }: { value?: string }, text: string): boolean {
  const lettersOf = (words: string) => words.replace(/[^\p{L}\p{N}]/gu, '').toLowerCase()
  return value !== undefined && value.length >= text.length && !lettersOf(value).includes(lettersOf(text))
}

/** Fields with suggestions of their own say so, or turn Chrome's off. */
const suggests = (element: { matches(selector: string): boolean }): boolean =>
  element.matches('[role=combobox], [aria-autocomplete], [autocomplete=off]')

/** The box for files that the element is or stands for: sites hide it behind a button of their own. */
const fileBoxOf = async (locator: Locator): Promise<ElementHandle | null> => {
  const found = await locator.evaluateHandle(element => {
    const places = element.isContentEditable ? [] : [element, element.shadowRoot]
    const inside = places.map(place => place?.querySelector('input[type=file]')).find(Boolean)
    return [element, element.control, inside].find(box => box?.matches('input[type=file]')) ?? null
  })
  return found.asElement()
}

export const isFileBox = ({ locator, frame }: ElementResult): Promise<boolean> =>
  answerOf(frame, async () => (await fileBoxOf(locator)) !== null)

export const uploadFiles = ({ locator, frame }: ElementResult, paths: string[]): Promise<void> =>
  answerOf(frame, async () => {
    const box = await fileBoxOf(locator)
    await box?.setInputFiles(paths)
    // Sites lock the box while they read the file for a preview. A form that is sent meanwhile goes out without it.
    const isLocked = () => box?.evaluate(element => Reflect.get(element, 'disabled') === true).catch(() => false)
    const deadline = Date.now() + PREVIEW_MS
    do await pause(REACTION_MS)
    while ((await isLocked()) && Date.now() < deadline)
  })

/** Dates, colours and the like have an order of keys of their own. */
const takesKeys = (element: { type?: string }): boolean =>
  !/^(date|datetime-local|month|week|time|color|range)$/.test(element.type ?? '')

/** The text is an expression, or else a function's body. `arguments[0]` is the element and `Field` the given record. */
export function runScript(
  target: ElementResult | Frame,
  code: string,
  fields: Record<string, unknown> = {},
): Promise<unknown> {
  const script = { code, fields }
  if ('frame' in target) return answerOf(target.frame, () => target.locator.evaluate(runInPage, script))
  return ask(target, `(${runInPage})(undefined, ${JSON.stringify(script)})`)
}

// Travels to the page as text, so it uses nothing outside itself.
function runInPage(element: unknown, { code, fields }: { code: string; fields: Record<string, unknown> }): unknown {
  const compile = (body: string) => Function('Field', `return async function () {\n${body}\n}`)(fields)
  let script: (element: unknown) => unknown
  try {
    script = compile(`return (${code.trim().replace(/;$/, '')}\n)`)
  } catch {
    script = compile(code)
  }
  return script(element)
}

export const OptionMode = { NEXT: 0, INDEX: 1, VALUE: 2, LABEL: 3 } as const

/** False when the drop-down has no such option. After the last option comes the first. */
export async function chooseOption(element: ElementResult, mode: number, wanted: string): Promise<boolean> {
  const { locator, frame } = element
  const readOptions = () =>
    locator.evaluate(select => ({
      selected: Number(select.selectedIndex),
      options: Array.from<{ value: string; label: string }>(select.options ?? []).map(({ value, label }) => ({
        value,
        label,
      })),
    }))
  const { selected, options } = await answerOf(frame, readOptions)
  if (Number.isNaN(selected)) throw new Error('这不是普通的下拉框。请改用“点击元素”，先点开它，再点要选的那一项')
  // The library would choose all the same, and the site would leave it out of the form.
  if (await isDisabled(element)) throw new Error(DISABLED)
  const index = {
    [OptionMode.NEXT]: selected < 0 ? -1 : (selected + 1) % options.length,
    [OptionMode.INDEX]: Number.parseInt(wanted, 10),
    [OptionMode.VALUE]: options.findIndex(({ value }) => value === wanted),
    [OptionMode.LABEL]: options.findIndex(({ label }) => label.trim() === wanted.trim()),
  }[mode]
  if (index === undefined) throw new Error('Invalid option mode')
  if (!options[index]) return false
  // Sites often hide the real drop-down behind one of their own making.
  await answerOf(frame, () => locator.selectOption({ index }, { force: true }))
  return true
}

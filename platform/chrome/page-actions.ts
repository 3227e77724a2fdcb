import type { Frame, Locator, Page } from 'playwright-core'

export interface ElementResult {
  locator: Locator
  frame: Frame
  page: Page
}

export type ClickType = 'click' | 'double' | 'newTab' | 'script'

const CLICK_MS = 5_000
const FORCED_CLICK_MS = 3_000
const FORCED_HIDDEN_CLICK_MS = 2_000

/** The frames in which an element is looked for, the main frame first. */
export const framesOf = (page: Page, iframe: boolean): Frame[] => (iframe ? page.frames() : [page.mainFrame()])

/** The first match as the page stands now. Only an XPath that can't be read fails. */
export async function findByXPath(page: Page, xpath: string, iframe: boolean): Promise<ElementResult | null> {
  for (const frame of framesOf(page, iframe)) {
    if ((await countMatches(frame, xpath)) > 0) return { locator: frame.locator(`xpath=${xpath}`).first(), frame, page }
  }
  return null
}

export const countMatches = (frame: Frame, xpath: string): Promise<number> =>
  frame
    .evaluate<number>(`document.evaluate(${JSON.stringify(xpath)}, document, null, 7).snapshotLength`)
    .catch(error => noMatchUnlessInvalid(error, xpath) ?? 0)

/** A frame that is just leaving its page fails every question. That is no more than "not there". */
export function noMatchUnlessInvalid(error: unknown, xpath: string): null {
  if (/Failed to execute 'evaluate' on 'Document'/.test(String(error))) throw new Error(`XPath 写法有误：${xpath}`)
  return null
}

/** The position that `point(x,y)` names in the place of an element. */
export function pointOf(xpath: string): { x: number; y: number } | null {
  const [, x, y] = /point\(\s*(-?[\d.]+)\s*,\s*(-?[\d.]+)\s*\)/.exec(xpath) ?? []
  return x && y ? { x: Number.parseInt(x, 10), y: Number.parseInt(y, 10) } : null
}

/** Clicks as a person would, and by force or script what is covered or hidden. Fails only when every way has. */
export async function clickElement({ locator, page }: ElementResult, type: ClickType = 'click'): Promise<void> {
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

  if (type === 'script') return firstThatWorks(page, [byMethod, byEvent])
  if (await locator.isVisible().catch(() => false))
    return firstThatWorks(page, [withMouse(false, CLICK_MS), withMouse(true, FORCED_CLICK_MS), byEvent])
  return firstThatWorks(page, [byEvent, byMethod, withMouse(true, FORCED_HIDDEN_CLICK_MS)])
}

async function firstThatWorks(page: Page, ways: (() => Promise<unknown>)[]): Promise<void> {
  // A click that opens a dialog has arrived, though it doesn't return while the dialog is open.
  let hasArrived = false
  const onDialog = () => {
    hasArrived = true
  }
  page.on('dialog', onDialog)
  try {
    for (const way of ways) {
      try {
        await way()
        return
      } catch (error) {
        if (hasArrived || page.isClosed()) return
        if (way === ways.at(-1)) throw error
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

export async function fillElement({ locator }: ElementResult, text: string, enter: boolean): Promise<void> {
  try {
    await locator.fill(text)
  } catch (error) {
    if (await locator.isEditable({ timeout: 1_000 }).catch(() => true)) throw error
    throw new Error('这里是只读的，不能输入文字')
  }
  if (enter) await locator.press('Enter', { noWaitAfter: true })
}

/** The text is an expression, or else a function's body. `arguments[0]` is the element and `Field` the given record. */
export function runScript(
  target: ElementResult | Frame,
  code: string,
  fields: Record<string, unknown> = {},
): Promise<unknown> {
  const script = { code, fields }
  if ('frame' in target) return target.locator.evaluate(runInPage, script)
  return target.evaluate(`(${runInPage})(undefined, ${JSON.stringify(script)})`)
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
export async function chooseOption({ locator }: ElementResult, mode: number, wanted: string): Promise<boolean> {
  const { selected, options } = await locator.evaluate(select => ({
    selected: Number(select.selectedIndex),
    options: Array.from<{ value: string; label: string }>(select.options).map(({ value, label }) => ({ value, label })),
  }))
  const index = {
    [OptionMode.NEXT]: selected < 0 ? -1 : (selected + 1) % options.length,
    [OptionMode.INDEX]: Number.parseInt(wanted, 10),
    [OptionMode.VALUE]: options.findIndex(({ value }) => value === wanted),
    [OptionMode.LABEL]: options.findIndex(({ label }) => label.trim() === wanted.trim()),
  }[mode]
  if (index === undefined) throw new Error('Invalid option mode')
  if (!options[index]) return false
  // Sites often hide the real drop-down behind one of their own making.
  await locator.selectOption({ index }, { force: true })
  return true
}

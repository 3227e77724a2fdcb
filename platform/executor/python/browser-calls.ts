import type { Locator } from 'playwright-core'
import { withScheme } from '../../../common/web-address'
import { clickElement } from '../../chrome/page-actions'
import { pastPicker } from '../../chrome/past-picker'
import type { Tabs } from '../flow/tabs'

const PAGE_SECONDS = 30

const quoted = JSON.stringify

const SELECTORS: Record<string, (value: string) => string> = {
  id: value => `css=[id=${quoted(value)}]`,
  name: value => `css=[name=${quoted(value)}]`,
  xpath: value => `xpath=${value}`,
  'tag name': value => `css=${value}`,
  'class name': value => `css=[class~=${quoted(value)}]`,
  'css selector': value => `css=${value}`,
  'link text': value => `css=a:text-is(${quoted(value)})`,
  'partial link text': value => `css=a:has-text(${quoted(value)})`,
}

/** The other end of `Keys` in the host. */
const KEYS: Record<string, string> = {
  '\ue003': 'Backspace',
  '\ue004': 'Tab',
  '\ue006': 'Enter',
  '\ue007': 'Enter',
  '\ue00c': 'Escape',
  '\ue00e': 'PageUp',
  '\ue00f': 'PageDown',
  '\ue010': 'End',
  '\ue011': 'Home',
  '\ue012': 'ArrowLeft',
  '\ue013': 'ArrowUp',
  '\ue014': 'ArrowRight',
  '\ue015': 'ArrowDown',
  '\ue017': 'Delete',
}

type CallArguments = [handle?: number | null, text?: string, detail?: unknown]

/** What `self` and `self.browser` ask of Chrome. Python knows an element by its number in `elements`. */
export class BrowserCalls {
  private readonly elements: Locator[] = []

  constructor(
    private readonly tabs: Tabs,
    private readonly openDebugPort: () => Promise<number>,
  ) {}

  async call(name: string, [handle, text = '', detail]: CallArguments): Promise<unknown> {
    const { tabs } = this
    const { page } = tabs
    const locator = this.elements[handle ?? -1] ?? page.locator(':root')
    switch (name) {
      case 'find': {
        const selector = SELECTORS[text]?.(String(detail))
        if (!selector) throw new Error(`不认识的查找方式 ${text}`)
        const found = await (handle == null ? page : locator).locator(selector).all()
        return found.map(element => this.elements.push(element) - 1)
      }
      case 'text':
        return (await locator.innerText()).trim()
      case 'click': {
        const frame = page.mainFrame()
        return tabs.follow(() => pastPicker([frame], () => clickElement({ locator, page, frame })), PAGE_SECONDS)
      }
      case 'clear':
        return locator.clear()
      case 'send_keys':
        for (const part of text.split(/([\ue000-\ue017])/).filter(Boolean)) {
          const key = KEYS[part]
          await (key ? tabs.follow(() => locator.press(key), PAGE_SECONDS) : locator.pressSequentially(part))
        }
        return null
      case 'get_attribute':
        // The property where there is one: it has the present value, and a link's whole address.
        return locator.evaluate(
          (element, key) => (typeof element[key] === 'string' ? element[key] : element.getAttribute(key)),
          text,
        )
      case 'execute_script':
        return this.executeScript(text, detail as { handle?: number; value?: unknown }[])
      case 'get':
        return tabs.visit(withScheme(text), PAGE_SECONDS)
      case 'title':
        return page.title()
      case 'current_url':
        return tabs.address
      case 'page_source':
        return page.content()
      case 'debug_port':
        return this.openDebugPort()
      default:
        throw new Error(`不认识的浏览器操作 ${name}`)
    }
  }

  private async executeScript(script: string, given: { handle?: number; value?: unknown }[]): Promise<unknown> {
    const values = await Promise.all(
      given.map(({ handle, value }) => this.elements[handle ?? -1]?.elementHandle() ?? value),
    )
    return this.tabs.page.evaluate(({ script, values }) => Function(script)(...values), { script, values })
  }
}

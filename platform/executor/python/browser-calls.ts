/*
 * Carries out in Chrome the browser operations that Python code asks for by name. Each call works
 * on the current page of `tabs` or on an element found earlier, and its result goes back through
 * PythonHost as JSON. Locators stay here in `elements` and Python gets only their indexes, so a
 * find has to come before a call that names an element.
 */
import type { Locator } from 'playwright-core'
import { withScheme } from '../../../common/web-address'
import { ask, clickElement, isFileBox, uploadFiles } from '../../chrome/page-actions'
import { answerOf } from '../../chrome/page-answers'
import { pastPicker } from '../../chrome/past-picker'
import { pathInPage } from '../../chrome/xpath'
import { LOCAL_ADDRESS, type LocalFiles } from '../flow/local-files'
import type { Tabs } from '../flow/tabs'

const PAGE_SECONDS = 30

/**
 * A JSON string escapes a double quote or a backslash as a CSS string does, so a value with a
 * quote in it can't end the selector early.
 */
const quoted = JSON.stringify

/**
 * The keys are Selenium's names for its ways of finding. Attribute forms spare the escaping that
 * `#` and `.` would need, as for an id that begins with a digit. With `~=`, "btn" matches the
 * class "btn big" but not "btn-big".
 */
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

/**
 * The meaning of `detail` depends on the call: for find it is the value to look for, for
 * execute_script the list of arguments.
 */
type CallArguments = [handle?: number | null, text?: string, detail?: unknown]

/** What `self` and `self.browser` ask of Chrome. Python knows an element by its number in `elements`. */
export class BrowserCalls {
  /** What has run so far. */
  readonly authorsCode = new Set<string>()
  /**
   * Nothing is ever removed, so a number once given out keeps its locator.
   */
  private readonly elements: Locator[] = []

  constructor(
    private readonly surroundings: { tabs: Tabs; localFiles: LocalFiles; openDebugPort(): Promise<number> },
  ) {}

  /** Opening a page has its own limit, and may be what gets the run out of a page that doesn't answer. */
  call(name: string, given: CallArguments): Promise<unknown> {
    const carryOut = () => this.carryOut(name, given)
    return name === 'get' ? carryOut() : answerOf(this.surroundings.tabs.page.mainFrame(), carryOut)
  }

  /**
   * What is thrown here isn't lost: PythonHost sends it to Python as the error of this call.
   */
  private async carryOut(name: string, [handle, text = '', detail]: CallArguments): Promise<unknown> {
    const { tabs, localFiles } = this.surroundings
    const { page } = tabs
    // Without a handle the index is -1, which finds nothing, so the call falls back to the root
    // element of the page.
    const locator = this.elements[handle ?? -1] ?? page.locator(':root')
    switch (name) {
      case 'find': {
        const value =
          text === 'xpath' ? await ask<string>(page.mainFrame(), pathInPage(String(detail))) : String(detail)
        const selector = SELECTORS[text]?.(value)
        if (!selector) throw new Error(`不认识的查找方式 ${text}`)
        // This doesn't wait for elements to appear. Where there are none yet, Python gets an empty
        // list and no error.
        const found = await (handle == null ? page : locator).locator(selector).all()
        // The new length less one is the index: with five locators stored, two more get the
        // numbers 5 and 6.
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
      case 'send_keys': {
        const element = { locator, page, frame: page.mainFrame() }
        // For a file box the text names files to upload, and nothing is typed.
        if (await isFileBox(element)) return uploadFiles(element, await localFiles.toUpload(text))
        for (const part of text.split(/([\ue000-\ue017])/).filter(Boolean)) {
          const key = KEYS[part]
          await (key ? tabs.follow(() => locator.press(key), PAGE_SECONDS) : locator.pressSequentially(part))
        }
        return null
      }
      case 'get_attribute':
        // The property where there is one: it has the present value, and a link's whole address.
        return locator.evaluate(
          (element, key) => (typeof element[key] === 'string' ? element[key] : element.getAttribute(key)),
          text,
        )
      case 'execute_script':
        return this.executeScript(text, detail as { handle?: number; value?: unknown }[])
      case 'get':
        // The check sees the address in the same completed form in which it is then visited.
        if (!localFiles.mayOpen(withScheme(text), this.authorsCode)) throw new Error(LOCAL_ADDRESS)
        return tabs.visit(withScheme(text), PAGE_SECONDS)
      case 'title':
        return page.title()
      case 'current_url':
        return tabs.address
      case 'page_source':
        return page.content()
      case 'debug_port':
        return this.surroundings.openDebugPort()
      default:
        throw new Error(`不认识的浏览器操作 ${name}`)
    }
  }

  private async executeScript(script: string, given: { handle?: number; value?: unknown }[]): Promise<unknown> {
    // An argument with a known handle becomes that element. Any other is passed on by its value.
    const values = await Promise.all(
      given.map(({ handle, value }) => this.elements[handle ?? -1]?.elementHandle() ?? value),
    )
    // The script is the body of a function, so `return arguments[0]` answers the first value.
    // Chrome gets an element handle as the DOM element itself.
    return this.surroundings.tabs.page.evaluate(({ script, values }) => Function(script)(...values), { script, values })
  }
}

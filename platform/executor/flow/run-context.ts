import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import type { OpenChrome } from '../../chrome/chrome-process'
import { reasonOf } from '../../chrome/reason-of'
import { openPlainPort } from '../../chrome/running-chrome'
import type { ResultFolder } from '../output/result-folder'
import type { RowStore } from '../output/rows'
import { PythonHost } from '../python/python-host'
import type { Reporter } from '../reporter'
import { FieldValues } from './field-values'
import { Interruption, RunFailure } from './interruptions'
import { PictureReader } from './picture-text'
import { Tabs } from './tabs'

/** What the nearest loop is at. */
export interface LoopItem {
  /** Where the loop began. The item stays there while a step works in another tab. */
  page: Page
  /** Empty in loops over anything but elements. */
  xpath: string
  iframe: boolean
  /** The line of a loop over texts or addresses. */
  text?: string
  /** All lines of that loop as the flow's author wrote them. None when a caller has given them. */
  authorsLines?: string
  /** In the round for the last page, which has no control that leads on. */
  isMissing?: boolean
}

interface Collaborators {
  chrome: OpenChrome
  reporter: Reporter
  rows: RowStore
  folder: ResultFolder
  variables: ReadonlyMap<string, unknown>
  /** Aborted when the run is over before its flow is. */
  signal: AbortSignal
}

/** What the steps of one run share. */
export class RunContext {
  readonly reporter: Reporter
  readonly rows: RowStore
  readonly folder: ResultFolder
  readonly signal: AbortSignal
  readonly python: PythonHost
  readonly pictures = new PictureReader()
  /** They stay until they are emptied, so that one row can join a list and its detail page. */
  readonly values: FieldValues
  item?: LoopItem
  /** Tells a page without data from a flow that no longer fits its page. */
  firstMissing?: string

  private constructor(
    { chrome, reporter, rows, folder, variables, signal }: Collaborators,
    readonly tabs: Tabs,
  ) {
    this.reporter = reporter
    this.rows = rows
    this.folder = folder
    this.values = new FieldValues(variables)
    this.signal = signal
    this.python = new PythonHost({
      folder: folder.path,
      openDebugPort: () => openPlainPort(chrome),
      values: this.values,
      tabs,
      print: line => reporter.log(line),
    })
  }

  static async create(collaborators: Collaborators): Promise<RunContext> {
    const { chrome, folder, reporter } = collaborators
    return new RunContext(collaborators, await Tabs.open(chrome, folder, reporter))
  }

  get page(): Page {
    return this.tabs.page
  }

  /** `Field` of scripts. */
  get fields(): Record<string, unknown> {
    return Object.fromEntries(this.values)
  }

  addRow(): void {
    this.signal.throwIfAborted()
    try {
      const row = this.rows.add(this.values)
      if (row) this.reporter.rows(row)
    } catch (error) {
      throw new RunFailure(`结果文件无法写入：${reasonOf(error)}`)
    }
  }

  reportMissing(what: string, xpath: string): void {
    this.firstMissing ??= what
    this.reporter.warn(`${what}：找不到元素 ${xpath}`)
  }

  /** A failure of the work is a warning, and its value then undefined. */
  async attempt<Value>(what: string, work: () => Promise<Value>): Promise<Value | undefined> {
    this.signal.throwIfAborted()
    try {
      return await work()
    } catch (error) {
      this.signal.throwIfAborted()
      if (error instanceof Interruption) throw error
      this.reporter.warn(`${what}：${reasonOf(error)}`)
      return undefined
    }
  }

  async wait(seconds: number): Promise<void> {
    if (seconds > 0) await pause(seconds * 1000, undefined, { signal: this.signal })
  }

  close(): void {
    this.python.close()
    this.pictures.close()
  }
}

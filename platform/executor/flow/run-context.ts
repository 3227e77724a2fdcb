import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import type { OpenChrome } from '../../chrome/chrome-process'
import { type ElementResult, findByXPath } from '../../chrome/page-actions'
import { LostPage } from '../../chrome/page-answers'
import { reasonOf } from '../../chrome/reason-of'
import { openPlainPort } from '../../chrome/running-chrome'
import type { ResultFolder } from '../output/result-folder'
import type { RowStore } from '../output/rows'
import { PythonHost } from '../python/python-host'
import type { Reporter } from '../reporter'
import { FieldValues } from './field-values'
import { Interruption, RunFailure } from './interruptions'
import type { LocalFiles } from './local-files'
import { PictureReader } from './picture-text'
import { type StepTabs, Tabs } from './tabs'

const LOOK_SECONDS = 10
const LOOK_EVERY_SECONDS = 0.1

/** Where an element is looked for. */
export interface Place {
  page: Page
  xpath: string
  iframe: boolean
  /** For when nothing is found there, the most lasting first. */
  others?: string[]
}

/** What the nearest loop is at. Its page is where the loop began: it stays there while a step works in another tab. */
export interface LoopItem extends Place {
  /** The line of a loop over texts or addresses. Such loops and those over code have no `xpath`. */
  text?: string
  /** All lines of that loop as the flow's author wrote them. None when a caller has given them. */
  authorsLines?: string
  /** In the round for the last page, which has no control that leads on. */
  isMissing?: boolean
}

/** An element that a step needs isn't there. */
export class MissingElement extends Error {
  constructor(xpath: string) {
    super(`找不到元素 ${xpath}`)
  }
}

/** An item has no such part, as many a product has no second price. */
export class AbsentPart extends MissingElement {}

/**
 * Who carries a step out: a run of the whole flow, or the editor's trial of this one step. Steps do their work through
 * it alone, so both do the same.
 */
export interface StepHost {
  readonly tabs: StepTabs
  readonly localFiles: LocalFiles
  readonly item?: LoopItem
  /** What the steps have read so far. `Field` of scripts. */
  readonly values: Map<string, unknown>
  /** By all paths of an element, the one under which it was found when not the first. */
  readonly foundUnder: Map<string, string>
  /** By field, the path of a part that items lack. It is empty once any item has had it. */
  readonly absentParts: Map<string, string>
  /** Rows, files, commands and Python. A trial has none of them, and a step that asks for them there fails. */
  readonly run: RunContext
  /** The first match as the page stands now. */
  findOnce(place: Place): Promise<ElementResult | null>
  /** Asks until there is an answer, or as long as a page that builds itself may take. */
  lookFor<Found>(look: () => Promise<Found | null>, seconds?: number): Promise<Found | null>
  /** The value of a `Field["…"]` or `eval("…")` in a text. */
  valueOf(reference: { text: string; field?: string; python?: string }): Promise<unknown>
  /** A failure is told to the user as what was not done and why. The flow goes on, and the value is then undefined. */
  attempt<Value>(what: string, work: () => Promise<Value>): Promise<Value | undefined>
  addRow(): void
  log(line: string): void
  /** Something is done, but perhaps not as the user meant it. */
  warn(text: string): void
  wait(seconds: number): Promise<void>
}

interface Collaborators {
  chrome: OpenChrome
  reporter: Reporter
  rows: RowStore
  folder: ResultFolder
  variables: ReadonlyMap<string, unknown>
  localFiles: LocalFiles
  /** Aborted when the run is over before its flow is. */
  signal: AbortSignal
}

/** What the steps of one run share. */
export class RunContext implements StepHost {
  readonly reporter: Reporter
  readonly rows: RowStore
  readonly folder: ResultFolder
  readonly signal: AbortSignal
  readonly localFiles: LocalFiles
  readonly python: PythonHost
  readonly pictures = new PictureReader()
  readonly foundUnder = new Map<string, string>()
  readonly absentParts = new Map<string, string>()
  /** They stay until they are emptied, so that one row can join a list and its detail page. */
  readonly values: FieldValues
  private itemAtStart?: LoopItem
  private readonly chrome: OpenChrome
  /** Tells a page without data from a flow that no longer fits its page. */
  firstMissing?: string
  /** After it every element is missing. */
  firstLoss?: string

  private constructor(
    { chrome, reporter, rows, folder, variables, localFiles, signal }: Collaborators,
    readonly tabs: Tabs,
  ) {
    this.chrome = chrome
    this.reporter = reporter
    this.rows = rows
    this.folder = folder
    this.values = new FieldValues(variables)
    this.signal = signal
    this.localFiles = localFiles
    this.python = new PythonHost({
      folder: folder.path,
      openDebugPort: () => openPlainPort(chrome),
      values: this.values,
      tabs,
      localFiles,
      print: line => reporter.log(line),
    })
  }

  static async create(collaborators: Collaborators): Promise<RunContext> {
    const { chrome, folder, reporter } = collaborators
    return new RunContext(collaborators, await Tabs.open(chrome, folder, reporter))
  }

  get run(): this {
    return this
  }

  get page(): Page {
    return this.tabs.page
  }

  get item(): LoopItem | undefined {
    const item = this.itemAtStart
    return item && { ...item, page: this.tabs.successorOf(item.page) }
  }

  set item(item: LoopItem | undefined) {
    this.itemAtStart = item
  }

  async findOnce({ page, xpath, iframe }: Place): Promise<ElementResult | null> {
    return xpath ? findByXPath(page, xpath, iframe) : null
  }

  /** Pages build themselves after they have loaded. The blank page of a dead address doesn't. */
  async lookFor<Found>(look: () => Promise<Found | null>, seconds = LOOK_SECONDS): Promise<Found | null> {
    const deadline = Date.now() + seconds * 1000
    for (;;) {
      const found = await look()
      if (found !== null || Date.now() >= deadline || this.tabs.isUnreachable) return found
      await this.wait(LOOK_EVERY_SECONDS)
    }
  }

  async valueOf({ field, python }: { field?: string; python?: string }): Promise<unknown> {
    return field === undefined ? this.python.evaluate(python ?? '', 0) : this.values.get(field)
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

  async attempt<Value>(what: string, work: () => Promise<Value>): Promise<Value | undefined> {
    this.signal.throwIfAborted()
    try {
      return await work()
    } catch (error) {
      this.signal.throwIfAborted()
      if (error instanceof Interruption) throw error
      if (error instanceof MissingElement) this.firstMissing ??= what
      if (error instanceof LostPage) {
        this.firstLoss ??= `${what}：${error.message}`
        await this.tabs.leaveLostPage()
      }
      this.reporter.warn(`${what}：${reasonOf(error)}`)
      return undefined
    }
  }

  log(line: string): void {
    this.reporter.log(line)
  }

  warn(text: string): void {
    this.reporter.warn(text)
  }

  async wait(seconds: number): Promise<void> {
    if (seconds > 0) await pause(seconds * 1000, undefined, { signal: this.signal })
  }

  async close(): Promise<void> {
    this.python.close()
    this.pictures.close()
    if (this.chrome.visit.hasPerson) await this.tabs.close()
  }
}

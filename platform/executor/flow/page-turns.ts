import { belowItem, linesOf } from '../../../common/apps/flow-steps'
import { type FlowStep, kindOf, OptionType, type StepTarget, targetOfField } from '../../../common/apps/step-kinds'
import { LoopType } from '../../../common/apps/task-document'
import { ask, framesOf, noMatchUnlessInvalid, pageText, visibleText } from '../../chrome/page-actions'
import { pathInPage } from '../../chrome/xpath'
import { placeOf } from './elements'
import type { RunContext } from './run-context'
import { resolveText } from './texts'

/** The texts at some paths, or else where links and pictures lead. A path that can't be read has none. */
const READ = `paths => {
  const nodes = paths.flatMap(path => {
    try {
      const found = document.evaluate(path, document, null, 7)
      return Array.from({ length: found.snapshotLength }, (_, index) => found.snapshotItem(index))
    } catch {
      return []
    }
  })
  const words = nodes.map(node => node.innerText ?? node.textContent)
  if (words.some(text => text.trim())) return words.join("\\n")
  const inside = nodes.flatMap(node => [node, ...(node.querySelectorAll?.("[src], [href]") ?? [])])
  return inside.map(node => node.src || node.href || "").join("\\n")
}`

/**
 * Tells by what a loop collects whether the next page has come: clocks and advertisements change by themselves, and a
 * slow site changes nothing for a while. The author may name another element to watch.
 */
export class PageTurns {
  private readonly watched: string
  private readonly collected: StepTarget[]
  private readonly hasCode: boolean
  private paths: Omit<StepTarget, 'fromItem'>[] = []
  private before = ''
  /** What stood on the first page, and all of its text. */
  private first?: { read: string; text: string }

  constructor(
    private readonly run: RunContext,
    private readonly loop: FlowStep,
  ) {
    const { exitElement, xpath, steps } = loop
    // The editor names the next-page control itself as the element to watch, and that reads the same on every page.
    this.watched = ['//body', xpath.trim()].includes(exitElement.trim()) ? '' : exitElement.trim()
    this.collected = this.watched ? [] : collectedBy(steps)
    this.hasCode = steps.some(({ option }) => option === OptionType.CUSTOM_ACTION)
  }

  /** To be called before the page is left. What is collected there may still be on its way. */
  async remember(): Promise<void> {
    const { run, collected } = this
    this.paths = []
    for (const { xpath, iframe } of collected) this.paths.push({ xpath: await resolveText(xpath, run), iframe })
    if (collected.length > 0 && !(await run.lookFor(async () => (await this.readCollected()) || null))) {
      // The steps collect on other pages, to which this one leads.
      this.paths = []
      collected.length = 0
    }
    this.before = await this.read()
    this.first ??= { read: this.before, text: await this.wholeText() }
  }

  async hasTurned(): Promise<boolean> {
    const { run, before } = this
    const readNew = async () => {
      const now = await this.read()
      return now.trim() && now !== before ? now : null
    }
    const now = (await run.lookFor(readNew)) ?? (await this.read())
    return now !== before && !(await this.isFirstAgain(now))
  }

  /** From its last page, many a table leads back to its first. The same few words can stand on other pages, too. */
  private async isFirstAgain(now: string): Promise<boolean> {
    return now === this.first?.read && (await this.wholeText()) === this.first.text
  }

  private wholeText(): Promise<string> {
    return pageText(this.run.page, this.loop.iframe)
  }

  private async read(): Promise<string> {
    const { run, loop, watched, hasCode } = this
    if (this.paths.length > 0) return this.readCollected()
    const { iframe } = loop
    const element = watched && (await run.findOnce(await placeOf(run, { xpath: watched, iframe, fromItem: false })))
    if (element) return visibleText(element)
    const text = await pageText(run.page, iframe)
    return hasCode ? text : text.replace(/\d+/g, '0')
  }

  private async readCollected(): Promise<string> {
    const { page } = this.run
    const frames = framesOf(
      page,
      this.paths.some(({ iframe }) => iframe),
    )
    const texts = frames.map(frame => {
      const paths = this.paths.filter(({ iframe }) => iframe || frame === page.mainFrame())
      const question = `(${READ})([${paths.map(({ xpath }) => pathInPage(xpath))}])`
      return ask<string>(frame, question).catch(error => noMatchUnlessInvalid(error, '') ?? '')
    })
    return (await Promise.all(texts)).join('\n').trim()
  }
}

/** What the steps of a loop read on its page, and what they open from there. `items` are those of the list around them. */
function collectedBy(steps: readonly FlowStep[], items: readonly StepTarget[] = []): StepTarget[] {
  const inPage = (targets: StepTarget[]) =>
    targets.flatMap(({ xpath, iframe, fromItem }) =>
      fromItem
        ? items.map(item => ({ ...item, xpath: belowItem(`(${item.xpath})`, xpath), iframe: iframe || item.iframe }))
        : xpath
          ? [{ xpath, iframe, fromItem }]
          : [],
    )
  return steps.flatMap(step => {
    const { option, loopType, params, pathList, xpath, iframe, useLoop } = step
    if (option === OptionType.LOOP && loopType <= LoopType.FIXED_ELEMENT_LIST) {
      const paths = loopType === LoopType.FIXED_ELEMENT_LIST ? linesOf(pathList) : [xpath]
      const list = inPage(paths.map(path => ({ xpath: path, iframe, fromItem: useLoop })))
      const inside = collectedBy(step.steps, list)
      return inside.length > 0 ? inside : list
    }
    if (step.steps.length > 0) return collectedBy(step.steps, items)
    if (option === OptionType.COLLECT_DATA) return inPage(params.map(targetOfField))
    const target = kindOf(option)?.target?.(step)
    return target?.fromItem ? inPage([target]) : []
  })
}

/*
 * Carries out a loop step: the loop's type picks a generator, and the body runs once for each item
 * it yields. Control alternates between the two: runLoop sets the item, runs the body and puts the
 * outer item back, and only then does the generator resume to look for the next. The loop ends
 * with its generator, on LeaveLoop, or when the break code no longer holds.
 */
import { isByName, otherPaths } from '../../../common/apps/element-paths'
import { isTrue, linesOf } from '../../../common/apps/flow-steps'
import { type FlowStep, kindOf, type StepTarget } from '../../../common/apps/step-kinds'
import { LoopType, OptionType } from '../../../common/apps/task-document'
import { isDisabled } from '../../chrome/page-actions'
import { matches } from './element-list'
import { findOrFail, placeOf } from './elements'
import { LeaveLoop, NextRound, RunFailure } from './interruptions'
import { PageTurns } from './page-turns'
import { type LoopItem, MissingElement, type RunContext } from './run-context'
import { type CodeKind, evaluateCode } from './scripts'
import { scroll } from './scroll'
import { resolveInput } from './texts'

/** Hands out a loop's items. What follows a `yield` happens after that round. */
type Items = (run: RunContext, loop: FlowStep) => AsyncGenerator<LoopItem>

const BREAK_CODES: Record<number, CodeKind> = { 1: 'page', 2: 'command' }

const ITEMS: Record<number, Items> = {
  [LoopType.SINGLE_ELEMENT]: pageTurns,
  [LoopType.UNFIXED_ELEMENT_LIST]: matches,
  [LoopType.FIXED_ELEMENT_LIST]: listedElements,
  [LoopType.TEXT_LIST]: lines,
  [LoopType.URL_LIST]: lines,
  [LoopType.JAVASCRIPT_RESULT]: whileTrue('page'),
  [LoopType.COMMAND_RESULT]: whileTrue('command'),
  [LoopType.PYTHON_EVAL]: whileTrue('python'),
} satisfies Record<LoopType, Items>

export async function runLoop(run: RunContext, loop: FlowStep, runBody: () => Promise<void>): Promise<void> {
  const items = ITEMS[loop.loopType]
  if (!items) throw new RunFailure(`不认识的循环类型 ${loop.loopType}`)
  const outer = run.item
  // The comparison relies on the numbering of LoopType: types above URL_LIST get no break code.
  // Blank code or a mode other than 1 and 2 means no check either.
  const breakKind =
    loop.loopType <= LoopType.URL_LIST && loop.breakCode.trim() ? BREAK_CODES[loop.breakMode] : undefined
  const goesOn = { code: loop.breakCode, waitTime: loop.breakCodeWaitTime, iframe: loop.iframe }
  let isOver = false

  for await (const item of items(run, loop)) {
    run.signal.throwIfAborted()
    const isOnList = loop.loopType === LoopType.UNFIXED_ELEMENT_LIST || loop.loopType === LoopType.FIXED_ELEMENT_LIST
    const backToList = isOnList ? run.tabs.mark() : undefined
    run.item = item
    try {
      await runBody()
    } catch (error) {
      if (error instanceof LeaveLoop) isOver = true
      else if (!(error instanceof NextRound)) throw error
    } finally {
      // The break code and the generator's next search must run with the outer item in place,
      // since a nested loop's paths can start from it.
      run.item = outer
    }
    if (await backToList?.()) await run.wait(loop.historyWait)
    // Returning closes the generator at its `yield`, so a page loop left here doesn't wait for
    // another page.
    if (isOver || (breakKind && !(await holds(run, loop, breakKind, goesOn)))) return
  }
}

export const isOnItem = (step: FlowStep): boolean => kindOf(step.option)?.usesItem(step) ?? false

/**
 * Doesn't look inside nested loops, whose steps have an item of their own. The nested loop itself
 * counts when it uses this one.
 */
const hasStepOnItem = (steps: FlowStep[]): boolean =>
  steps.some(step => isOnItem(step) || (step.option !== OptionType.LOOP && hasStepOnItem(step.steps)))

const listOf = ({ xpath, iframe, useLoop }: FlowStep, path = xpath): StepTarget => ({
  xpath: path,
  iframe,
  fromItem: useLoop,
})

async function* pageTurns(run: RunContext, loop: FlowStep): AsyncGenerator<LoopItem> {
  const turns = new PageTurns(run, loop)
  const others = loop.useLoop ? [] : otherPaths(loop.xpath, loop.allXPaths).filter(isByName)
  let { xpath } = loop
  for (let round = 0; loop.exitCount <= 0 || round < loop.exitCount; round++) {
    await scroll(run, loop)
    let place = await placeOf(run, listOf(loop, xpath))
    const findUsable = async () => {
      // Later on, the control's absence says that the last page has come.
      for (const path of round === 0 ? [place.xpath, ...others] : [place.xpath]) {
        const control = await run.findOnce({ ...place, xpath: path })
        if (!control || (await isDisabled(control))) continue
        if (path !== place.xpath) {
          run.log(`找不到 ${place.xpath}，改用 ${path}`)
          // Later rounds look only for the path that worked in the first.
          xpath = path
          place = { ...place, xpath }
        }
        return control
      }
      return null
    }
    const isThere = (await run.lookFor(findUsable)) !== null
    const item = { ...place, xpath: `(${place.xpath})[1]` }
    if (!isThere) {
      // The last page has data like the others, but often no control that leads on, or a greyed one.
      if (hasStepOnItem(loop.steps)) {
        yield { ...item, isMissing: true }
        return
      }
      // No step needs the control here, so one that is there but disabled still gets a normal
      // round. An absent one fails the loop in round 0 and ends it quietly later.
      if (!(await run.findOnce(place))) {
        if (round === 0) throw new MissingElement(place.xpath)
        return
      }
    }
    // Has to come before the `yield`: the body may turn the page, and hasTurned compares with this
    // state.
    await turns.remember()
    yield item
    // With an `exitCount` of 3, round 2 ends the loop here (2 + 1 = 3) without waiting for a
    // fourth page.
    if (round + 1 === loop.exitCount || !(await turns.hasTurned())) return
  }
}

async function* listedElements(run: RunContext, loop: FlowStep): AsyncGenerator<LoopItem> {
  await scroll(run, loop)
  // Without Math.max, a `skipCount` of -2 would leave only the last two paths.
  for (const path of linesOf(loop.pathList).slice(Math.max(0, loop.skipCount))) {
    const place = await placeOf(run, listOf(loop, path))
    if (await run.attempt(loop.title, () => findOrFail(run, place))) yield place
  }
}

async function* lines(run: RunContext, loop: FlowStep): AsyncGenerator<LoopItem> {
  await scroll(run, loop)
  const authorsLines = loop.isInputGiven ? undefined : loop.textList
  for (const text of linesOf(await resolveInput(loop.textList, loop, run)).slice(Math.max(0, loop.skipCount)))
    yield { page: run.page, xpath: '', iframe: false, text, authorsLines }
}

function whileTrue(kind: CodeKind): Items {
  return async function* (run, loop) {
    for (await scroll(run, loop); await holds(run, loop, kind, loop); await scroll(run, loop))
      yield { page: run.page, xpath: '', iframe: false }
  }
}

/**
 * Failing code becomes a warning, and isTrue is then given undefined.
 */
const holds = async (
  run: RunContext,
  { title }: FlowStep,
  kind: CodeKind,
  code: Parameters<typeof evaluateCode>[2],
): Promise<boolean> => isTrue(await run.attempt(title, () => evaluateCode(run, kind, code)))

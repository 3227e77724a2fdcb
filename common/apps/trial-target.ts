import type { TrialRequest } from './designer-messages'
import { belowItem, readStep } from './flow-steps'
import { type FlowStep, kindOf, OptionType } from './step-kinds'
import { LoopType } from './task-document'

export interface ElementAddress {
  xpath: string
  iframe: boolean
  /** For when nothing is found there. */
  others?: string[]
}

/** One step outside its run. */
export interface Trial {
  step: FlowStep
  /** The loop around it, of which the first item stands in for all. */
  loop: FlowStep | null
}

export function readTrial({ node, parentNode }: Pick<TrialRequest, 'node' | 'parentNode'>): Trial {
  const parent = parentNode ? readStep(JSON.parse(parentNode)) : null
  return { step: readStep(JSON.parse(node)), loop: parent?.option === OptionType.LOOP ? parent : null }
}

/** None in loops over texts or while code is true. */
export function firstItemOf(loop: FlowStep): ElementAddress | null {
  const target = kindOf(loop.option)?.target?.(loop)
  if (!target?.xpath) return null
  const { xpath, iframe } = target
  return { xpath: loop.loopType === LoopType.FIXED_ELEMENT_LIST ? xpath : `(${xpath})[1]`, iframe }
}

/** What marking the step shows. */
export function markedElement({ step, loop }: Trial): ElementAddress | null {
  const target = kindOf(step.option)?.target?.(step)
  if (!target) return null
  const { xpath, iframe, fromItem, others } = target
  const item = fromItem && loop ? firstItemOf(loop) : null
  if (item) return { xpath: belowItem(item.xpath, xpath), iframe: iframe || item.iframe }
  return xpath ? { xpath, iframe, others } : null
}

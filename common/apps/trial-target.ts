import type { TrialRequest } from './designer-messages'
import { belowItem, type FlowStep, readStep, type StepField } from './flow-steps'
import { ConditionClass, LoopType, OptionType } from './task-document'

export interface ElementAddress {
  xpath: string
  iframe: boolean
}

/** One node outside its run. Of the loop around it, the first item stands in for all. */
export class TrialTarget {
  readonly step: FlowStep
  private readonly loop: FlowStep | null

  constructor({ node, parentNode }: Pick<TrialRequest, 'node' | 'parentNode'>) {
    this.step = readStep(JSON.parse(node))
    this.loop = parentNode ? readStep(JSON.parse(parentNode)) : null
  }

  get parent(): FlowStep {
    if (!this.loop) throw new Error('The node needs its parent')
    return this.loop
  }

  get itemXPath(): string {
    return firstElementOf(this.parent)
  }

  /** What the node works on, and what marking it shows. */
  get element(): ElementAddress | null {
    const { option, xpath, iframe, useLoop, params, index, loopType } = this.step
    switch (option) {
      case OptionType.CLICK_ELEMENT:
      case OptionType.MOUSE_MOVE:
      case OptionType.INPUT_TEXT:
      case OptionType.CHANGE_OPTION: {
        if (xpath.includes('point(')) return { xpath: '//body', iframe }
        // For typing and choosing, `useLoop` means the loop's text.
        const isBelow = useLoop && (option === OptionType.CLICK_ELEMENT || option === OptionType.MOUSE_MOVE)
        return { xpath: isBelow ? belowItem(this.itemXPath, xpath) : xpath, iframe }
      }
      case OptionType.COLLECT_DATA:
      case OptionType.SINGLE_PARAM: {
        const field = params[option === OptionType.SINGLE_PARAM ? index : 0]
        return field ? this.elementOf(field) : null
      }
      case OptionType.LOOP:
        return loopType <= LoopType.FIXED_ELEMENT_LIST ? { xpath: firstElementOf(this.step), iframe } : null
      case OptionType.CONDITION_BRANCH:
        if (this.step.class !== ConditionClass.LOOP_ITEM_JAVASCRIPT_RESULT) return null
        return { xpath: this.itemXPath, iframe: this.parent.iframe }
      default:
        return null
    }
  }

  elementOf({ relative, relativeXPath, iframe }: StepField): ElementAddress {
    return { xpath: relative ? belowItem(this.itemXPath, relativeXPath) : relativeXPath, iframe }
  }
}

const firstElementOf = ({ loopType, pathList, xpath }: FlowStep): string =>
  loopType === LoopType.FIXED_ELEMENT_LIST ? (pathList.split('\n')[0] ?? '').trim() : xpath

import { OptionType } from '../../../common/apps/task-document'
import { flowStore } from '../model/flow-store'
import { isLive } from '../model/node-rules'

/** The titles of the flow's steps, with what each holds in brackets. */
export function outline(slot = 0): string {
  const { nodeList } = flowStore.state
  const steps = (nodeList[slot]?.sequence ?? []).map(child => {
    const inner = outline(child)
    return nodeList[child]?.title + (inner && `(${inner})`)
  })
  return steps.join(' ')
}

/** Fills the store with a flow of nested loops and conditions. The same seed gives the same flow. */
export function growRandomFlow(seed: number, steps: number) {
  let state = seed + 1
  const below = (count: number) => {
    state = (state * 48271) % 2147483647
    return state % count
  }
  flowStore.reset()
  for (let step = 0; step < steps; step++) {
    const holders = flowStore.state.nodeList.filter(node => isLive(node) && node.type !== 0)
    const holder = holders[below(holders.length)]
    if (holder?.option === OptionType.IF_CONDITION) flowStore.addConditionBranch(holder.index)
    else if (holder) {
      flowStore.setInsertPosition(holder.id, below(holder.sequence.length + 1) - 1)
      flowStore.addElement([OptionType.LOOP, OptionType.IF_CONDITION][below(4)] ?? OptionType.CLICK_ELEMENT)
    }
  }
}

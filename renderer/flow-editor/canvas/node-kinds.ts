/*
 * Answers the canvas's questions about a node's option: its icon and category, whether a "+"
 * offers it, and whether it can be tried or marked. Each answer is looked up in the step editors
 * or step kinds, so no table is kept here.
 */
import type { LucideIcon } from 'lucide-react'
import { readStep } from '../../../common/apps/flow-steps'
import { kindOf } from '../../../common/apps/step-kinds'
import { OptionType, type TaskFlowNode } from '../../../common/apps/task-document'
import { editorOf } from '../step-editors'

/** The slot of a card that is being dragged travels under this type. */
export const DRAG_TYPE = 'nodeindex'

/** What a "+" offers. */
export const operationButtons: readonly { option: OptionType; Icon: LucideIcon; label: string }[] = Object.values(
  OptionType,
).flatMap(option => {
  // An option without an offer label yields an empty array, which flatMap drops.
  const { offer: label, Icon, OfferIcon = Icon } = editorOf(option)
  return label ? { option, Icon: OfferIcon, label } : []
})

export const getNodeIcon = (option: OptionType) => editorOf(option).Icon
export const getOptionLabel = (option: OptionType) => editorOf(option).category

export function canTrialRun(node: TaskFlowNode): boolean {
  const { canTry } = editorOf(node.option)
  // A fixed answer needs no reading of the step.
  return typeof canTry === 'boolean' ? canTry : canTry(readStep(node))
}

export const canMark = ({ option }: TaskFlowNode) => Boolean(kindOf(option)?.target)

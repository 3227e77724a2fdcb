import { isRecord } from '../is-record'
import { StructureType } from './step-codes'
import { COMMON_PARAMETERS, kindOf, OptionType } from './step-kinds'
import type { TaskFlowNode } from './task-document'

export const getStructureType = (option: OptionType): StructureType =>
  kindOf(option)?.structure ?? StructureType.SEQUENCE

export const getDefaultTitle = (option: OptionType): string => kindOf(option)?.title ?? ''

export const createDefaultParameters = (option: OptionType): Record<string, unknown> => ({
  ...COMMON_PARAMETERS,
  ...kindOf(option)?.parameters(),
})

/** Why a stored graph can't be walked, for the user; null when it can. An entry that names an empty slot is no fault. */
export function checkTaskGraph(graph: unknown): string | null {
  if (!Array.isArray(graph) || !isRecord(graph[0]) || graph[0].option !== OptionType.ROOT) return '流程缺少起始节点'
  const reached = new Set<number>([0])
  for (const slot of reached) {
    const node: unknown = graph[slot]
    if (!isRecord(node) || !Array.isArray(node.sequence)) return '流程中有损坏的节点'
    for (const child of node.sequence) {
      if (!Number.isInteger(child)) return '流程中有损坏的节点'
      if (reached.has(child)) return '流程中有节点被重复引用，或者连成了环'
      if (graph[child] != null) reached.add(child)
    }
  }
  return null
}

/** The list without its deleted nodes, each node numbered by its new slot. `parentId` and `position` stay as they are. */
export function normalizeTaskFlowGraph(nodeList: readonly (TaskFlowNode | null | undefined)[]): TaskFlowNode[] {
  const kept = nodeList.flatMap((node, oldSlot) => (node && node.id !== -1 ? [{ node, oldSlot }] : []))
  const slots = new Map(kept.map(({ oldSlot }, slot) => [oldSlot, slot]))
  return kept.map(({ node }, slot) => ({
    ...node,
    index: slot,
    id: slot,
    sequence: node.sequence.flatMap(child => slots.get(child) ?? []),
  }))
}

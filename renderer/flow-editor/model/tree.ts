import { belowItem, linesOf, readStep } from '../../../common/apps/flow-steps'
import { LoopType, OptionType, StructureType, type TaskFlowNode } from '../../../common/apps/task-document'
import {
  checkTaskGraph,
  createDefaultParameters,
  getDefaultTitle,
  getStructureType,
  normalizeTaskFlowGraph,
} from '../../../common/apps/task-graph'
import { isRecord } from '../../../common/is-record'
import { isLive } from './node-rules'

/** New nodes go into the node with this id, behind this place of its sequence; -1 is the front. */
export interface InsertPosition {
  parentId: number
  position: number
}

/** The edits below change it in place, and one that doesn't fit changes nothing. */
export interface FlowTree {
  /** Deleted nodes keep their slots, so a slot never names another node. */
  nodeList: TaskFlowNode[]
  insertPosition: InsertPosition
}

const FEWEST_BRANCHES = 2

export const findNodeById = (nodeList: readonly TaskFlowNode[], id: number) =>
  id === -1 ? undefined : nodeList.find(node => node.id === id)

/** The nearest loop or the root, from this node upwards. Conditions and their branches have no item of their own. */
export function climbOverConditions(nodeList: readonly TaskFlowNode[], id: number): TaskFlowNode | null {
  let node = findNodeById(nodeList, id)
  while (node?.option === OptionType.IF_CONDITION || node?.option === OptionType.CONDITION_BRANCH)
    node = findNodeById(nodeList, node.parentId)
  return node ?? null
}

/** The loops that surround this place, the nearest first. */
export function loopsAround(nodeList: readonly TaskFlowNode[], parentId: number): TaskFlowNode[] {
  const node = climbOverConditions(nodeList, parentId)
  return node?.option === OptionType.LOOP ? [node, ...loopsAround(nodeList, node.parentId)] : []
}

/** The XPath of the items of the loop at this place; empty when the nearest loop isn't one over elements. */
export function itemsAround(nodeList: readonly TaskFlowNode[], parentId: number): string {
  const [nearest] = loopsAround(nodeList, parentId)
  if (!nearest) return ''
  const { loopType, xpath, pathList, useLoop } = readStep(nearest)
  const isFixed = loopType === LoopType.FIXED_ELEMENT_LIST
  if (!isFixed && loopType !== LoopType.UNFIXED_ELEMENT_LIST) return ''
  const paths = isFixed ? linesOf(pathList) : [xpath]
  const outer = useLoop ? itemsAround(nodeList, nearest.parentId) : ''
  return paths.map(path => (outer ? belowItem(`(${outer})`, path) : path)).join(' | ')
}

/** Numbers the nodes level by level. Those that hang nowhere count as deleted. */
export function refresh(tree: FlowTree, resetInsertPosition = true) {
  const [root] = tree.nodeList
  if (!root) return
  root.id = 0
  root.parentId = 0
  const reached = new Set([root])
  for (const parent of reached) {
    parent.sequence.forEach((slot, position) => {
      const child = tree.nodeList[slot]
      if (!isLive(child)) return
      child.id = reached.size
      child.parentId = parent.id
      child.position = position
      child.isInLoop = parent.option === OptionType.LOOP || (parent !== root && parent.isInLoop)
      reached.add(child)
    })
  }
  for (const node of tree.nodeList) if (!reached.has(node)) node.id = -1
  if (resetInsertPosition) tree.insertPosition = { parentId: 0, position: root.sequence.length - 1 }
}

export const createNode = (option: OptionType, index: number, overrides?: Record<string, unknown>): TaskFlowNode => ({
  uid: crypto.randomUUID(),
  index,
  id: 0,
  parentId: 0,
  type: getStructureType(option),
  option,
  title: option === OptionType.ROOT ? 'root' : getDefaultTitle(option),
  sequence: [],
  isInLoop: false,
  parameters: { ...createDefaultParameters(option), ...overrides },
})

function insert(tree: FlowTree, node: TaskFlowNode) {
  const { parentId, position } = tree.insertPosition
  const parent = findNodeById(tree.nodeList, parentId)
  if (parent) parent.sequence.splice(position + 1, 0, node.index)
  else tree.nodeList[0]?.sequence.push(node.index)
  tree.nodeList.push(node)
}

function appendBranch({ nodeList }: FlowTree, condition: TaskFlowNode) {
  const branch = createNode(OptionType.CONDITION_BRANCH, nodeList.length)
  nodeList.push(branch)
  condition.sequence.push(branch.index)
  return branch
}

/** The next node then follows this one, or opens the body of a new loop or the first branch of a new condition. */
export function addNode(tree: FlowTree, node: TaskFlowNode) {
  insert(tree, node)
  const isCondition = node.option === OptionType.IF_CONDITION
  const [firstBranch] = isCondition ? [appendBranch(tree, node), appendBranch(tree, node)] : []
  refresh(tree, false)
  const container = node.option === OptionType.LOOP ? node : firstBranch
  tree.insertPosition = container
    ? { parentId: container.id, position: -1 }
    : { parentId: node.parentId, position: node.position ?? -1 }
}

export function addCopy(tree: FlowTree, original: TaskFlowNode) {
  const copy = structuredClone(original)
  insert(tree, { ...copy, uid: crypto.randomUUID(), index: tree.nodeList.length, id: 0, sequence: [] })
  refresh(tree)
}

/** A node with its place, unless it is the root or deleted. */
function locate({ nodeList }: FlowTree, index: number) {
  const node = nodeList[index]
  const parent = index > 0 && isLive(node) ? findNodeById(nodeList, node.parentId) : undefined
  return node && parent && { node, parent, place: parent.sequence.indexOf(index) }
}

/** Answers whether it is gone. */
export function deleteNode(tree: FlowTree, index: number): boolean {
  const found = locate(tree, index)
  if (!found) return false
  const { node, parent, place } = found
  if (node.type === StructureType.CONDITION && parent.sequence.length <= FEWEST_BRANCHES) return false
  parent.sequence.splice(place, 1)
  refresh(tree)
  return true
}

export function isDescendantOf(nodeList: readonly TaskFlowNode[], nodeId: number, ancestorIndex: number): boolean {
  const below = [...(nodeList[ancestorIndex]?.sequence ?? [])]
  for (const slot of below) {
    if (nodeList[slot]?.id === nodeId) return true
    below.push(...(nodeList[slot]?.sequence ?? []))
  }
  return false
}

export function moveNode(tree: FlowTree, index: number, to: InsertPosition) {
  const found = locate(tree, index)
  const target = findNodeById(tree.nodeList, to.parentId)
  if (!found || !target || target === found.node || isDescendantOf(tree.nodeList, to.parentId, index)) return
  found.parent.sequence.splice(found.place, 1)
  const behind = found.parent === target && found.place <= to.position ? to.position - 1 : to.position
  target.sequence.splice(Math.max(0, behind + 1), 0, index)
  refresh(tree)
}

export function swapBranch(tree: FlowTree, index: number, step: 1 | -1) {
  const found = locate(tree, index)
  const neighbour = found?.parent.sequence[found.place + step]
  if (found?.node.type !== StructureType.CONDITION || neighbour === undefined) return
  found.parent.sequence[found.place] = neighbour
  found.parent.sequence[found.place + step] = index
  refresh(tree)
}

export function addBranch(tree: FlowTree, index: number) {
  const condition = tree.nodeList[index]
  if (!isLive(condition) || condition.option !== OptionType.IF_CONDITION) return
  appendBranch(tree, condition)
  refresh(tree)
}

/** The nodes of a stored graph that hang in its tree, not numbered yet. Fails for a graph that can't be walked. */
export function readGraph(graph: readonly TaskFlowNode[]): TaskFlowNode[] {
  const fault = checkTaskGraph(graph)
  if (fault) throw new Error(fault)
  const reached = new Set([0])
  for (const slot of reached) {
    for (const child of graph[slot]?.sequence ?? []) if (graph[child] && graph[child].id !== -1) reached.add(child)
  }
  const uids = new Set<string>()
  return normalizeTaskFlowGraph(
    graph.map((node, slot) => {
      if (!reached.has(slot)) return null
      const uid = node.uid && !uids.has(node.uid) ? node.uid : crypto.randomUUID()
      uids.add(uid)
      return { ...node, uid, id: 0, parameters: upgradeParameters(node) }
    }),
  )
}

function upgradeParameters({ option, parameters }: TaskFlowNode) {
  const upgraded = isRecord(parameters) ? { ...parameters } : {}
  if (option === OptionType.OPEN_PAGE && !('cookies' in upgraded)) upgraded.cookies = ''
  if (option === OptionType.COLLECT_DATA && upgraded.paras && !upgraded.params) upgraded.params = upgraded.paras
  return upgraded
}

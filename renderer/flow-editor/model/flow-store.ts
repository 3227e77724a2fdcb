import { OptionType, StructureType, type TaskFlowNode } from '../../../common/apps/task-document'
import { PageStore } from '../../shell/stores/page-store'
import { numberBehindFields } from './node-rules'
import {
  addBranch,
  addCopy,
  addNode,
  climbOverConditions,
  createNode,
  deleteNode,
  type FlowTree,
  moveNode,
  readGraph,
  refresh,
  swapBranch,
} from './tree'

export interface FlowState extends FlowTree {
  selectedNodeIndex: number | null
  /** The field that is being edited, in a node that extracts data. */
  selectedParamIndex: number | null
  clipboard: TaskFlowNode | null
  /** The number in the name of the next picked field. */
  parameterNum: number
  /** Rises when parameters change behind the back of the open form. */
  formVersion: number
}

export const selectedNodeOf = ({ nodeList, selectedNodeIndex }: FlowState): TaskFlowNode | null =>
  selectedNodeIndex === null ? null : (nodeList[selectedNodeIndex] ?? null)

/** The steps of the open app. Callers name nodes by their slots, which no edit changes. */
export class FlowStore extends PageStore<FlowState> {
  constructor() {
    super({
      nodeList: [],
      insertPosition: { parentId: 0, position: -1 },
      selectedNodeIndex: null,
      selectedParamIndex: null,
      clipboard: null,
      parameterNum: 1,
      formVersion: 0,
    })
  }

  get selectedNode() {
    return selectedNodeOf(this.state)
  }

  reset() {
    this.loadTask([createNode(OptionType.ROOT, 0)])
  }

  /** A graph that can't be walked fails, and the flow stays as it is. */
  loadTask(graph: readonly TaskFlowNode[]) {
    const nodeList = readGraph(graph)
    this.set(next => {
      next.nodeList = nodeList
      refresh(next)
      next.selectedNodeIndex = null
      next.selectedParamIndex = null
      next.clipboard = null
      next.parameterNum = numberBehindFields(nodeList)
    })
  }

  /** Answers the node with the numbers that it has now. Only its `index` outlasts the next edit. */
  addElement(option: OptionType, overrides?: Record<string, unknown>): TaskFlowNode {
    const node = createNode(option, this.state.nodeList.length, overrides)
    this.set(next => addNode(next, node))
    return node
  }

  /** With all that lies below it. Answers whether it is gone: a condition keeps two branches. */
  deleteElement(index: number): boolean {
    let deleted = false
    this.set(next => {
      deleted = deleteNode(next, index)
      if (!deleted) return
      next.selectedNodeIndex = null
      next.selectedParamIndex = null
    })
    return deleted
  }

  copyElement(index: number) {
    const node = this.state.nodeList[index]
    if (node?.type !== StructureType.SEQUENCE) return
    this.set(next => {
      next.clipboard = node
    })
  }

  pasteElement() {
    const { clipboard } = this.state
    if (clipboard) this.set(next => addCopy(next, clipboard))
  }

  moveElement(index: number, parentId: number, position: number) {
    this.set(next => moveNode(next, index, { parentId, position }))
  }

  moveBranchUp(index: number) {
    this.set(next => swapBranch(next, index, -1))
  }

  moveBranchDown(index: number) {
    this.set(next => swapBranch(next, index, 1))
  }

  addConditionBranch(index: number) {
    this.set(next => addBranch(next, index))
  }

  updateNodeParameters(index: number, changes: Record<string, unknown>) {
    this.set(({ nodeList }) => {
      const node = nodeList[index]
      if (node) Object.assign(node.parameters, changes)
    })
  }

  updateNodeTitle(index: number, title: string) {
    this.set(({ nodeList }) => {
      const node = nodeList[index]
      if (node) node.title = title
    })
  }

  setSelectedNode(index: number | null) {
    this.set(next => {
      next.selectedNodeIndex = index
      next.selectedParamIndex = null
    })
  }

  setSelectedParam(index: number | null) {
    this.set(next => {
      next.selectedParamIndex = index
    })
  }

  setInsertPosition(parentId: number, position: number) {
    this.set(next => Object.assign(next.insertPosition, { parentId, position }))
  }

  bumpFormVersion() {
    this.set(next => {
      next.formVersion += 1
    })
  }

  incrementParamNum(count = 1) {
    this.set(next => {
      next.parameterNum += count
    })
  }

  /** The loop whose item the node works on; outside of all loops, the root. */
  getTrialRunParentNode({ parentId }: TaskFlowNode): TaskFlowNode | null {
    return climbOverConditions(this.state.nodeList, parentId)
  }
}

export const flowStore = new FlowStore()

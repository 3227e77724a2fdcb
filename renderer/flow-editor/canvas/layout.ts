/*
 * Computes where each step, helper point and line of the flow stands, as plain drafts without any
 * drawing. Layout walks the tree from the root in slot 0. Each place method adds its cards and
 * lines and returns where the next step attaches and how far down it goes. The room to the sides
 * is found separately by the reach methods, which look into nested bodies before anything there is
 * placed. Since each line also carries an insertion position, the canvas can turn a click on it
 * into a place in the flow.
 */
import { OptionType, type TaskFlowNode } from '../../../common/apps/task-document'
import { isLive } from '../model/node-rules'
import type { InsertPosition } from '../model/tree'

/**
 * The gaps are tied to the fixed offsets in routeEdge. A "+" of 24 centred 40 below a card takes
 * up 28 to 52 of the 84 between two steps, so a much smaller gap would push it onto the next card.
 */
export const FLOW_CANVAS_LAYOUT = {
  mainColumnX: 360,
  terminalColumnOffsetX: 65,
  columnWidth: 250,
  branchWidth: 220,
  nestedColumnOffsetX: 320,
  /** What a loop's body leaves free on its left, for the line that runs on below the loop. */
  nestedClearanceX: 160,
  branchColumnGapX: 260,
  branchClearanceX: 10,
  /** How far left of a loop its way back runs up. */
  loopBackLaneX: 24,
  startY: 72,
  startNodeHeight: 48,
  actionNodeHeight: 96,
  loopNodeHeight: 118,
  conditionNodeHeight: 98,
  branchNodeHeight: 102,
  mergeNodeHeight: 12,
  verticalGapY: 84,
  loopBodyOffsetY: 72,
  loopReturnGapY: 96,
  branchRowOffsetY: 86,
  branchBodyOffsetY: 72,
  branchMergeGapY: 72,
} as const
const L = FLOW_CANVAS_LAYOUT

export const FlowCanvasNodeKind = {
  START: 'flowStartNode',
  END: 'flowEndNode',
  ACTION: 'flowActionNode',
  LOOP: 'flowLoopNode',
  CONDITION: 'flowConditionNode',
  BRANCH: 'flowBranchNode',
  MERGE: 'flowMergeNode',
  ANCHOR: 'flowAnchorNode',
} as const
export type FlowCanvasNodeKind = (typeof FlowCanvasNodeKind)[keyof typeof FlowCanvasNodeKind]
const Kind = FlowCanvasNodeKind

/**
 * 250 - 2 * 65 makes 120. Placed 65 to the right of the column at x 360, such a box has its middle
 * at 485, the same as a full-width card.
 */
const TERMINAL = { width: L.columnWidth - 2 * L.terminalColumnOffsetX, height: L.startNodeHeight }

/** What is narrower than its column is drawn in the middle of a box as wide as the column, so lines run straight. */
export const BOXES: Record<FlowCanvasNodeKind, { width: number; height: number }> = {
  [Kind.START]: TERMINAL,
  [Kind.END]: TERMINAL,
  [Kind.ACTION]: { width: L.columnWidth, height: L.actionNodeHeight },
  [Kind.LOOP]: { width: L.columnWidth, height: L.loopNodeHeight },
  [Kind.CONDITION]: { width: L.columnWidth, height: L.conditionNodeHeight },
  [Kind.BRANCH]: { width: L.columnWidth, height: L.branchNodeHeight },
  [Kind.MERGE]: { width: L.columnWidth, height: L.mergeNodeHeight },
  [Kind.ANCHOR]: { width: L.columnWidth, height: 1 },
}

export const START_NODE_ID = '__flow_start__'
export const END_NODE_ID = '__flow_end__'

export type FlowNodeData = {
  /** None for the two ends and the points in between. */
  flowNode?: TaskFlowNode
  /** Of a branch: its number from 1, and how many its condition has. */
  branchOrder?: number
  branchCount?: number
}

export interface FlowNodeDraft {
  id: string
  kind: FlowCanvasNodeKind
  position: { x: number; y: number }
  data: FlowNodeData
}

export type FlowEdgeRole =
  'start-main' | 'main' | 'end-main' | 'loop-entry' | 'loop-back' | 'branch-entry' | 'branch-exit'

/** With the place in the flow at which a step that is put on it goes. */
export interface FlowEdgeDraft extends InsertPosition {
  id: string
  role: FlowEdgeRole
  source: string
  target: string
}

/** The canvas nodes at which lines enter and leave something, and where the next step goes. */
interface Placed {
  entryId: string
  exitId: string
  nextY: number
}

/** Something in the column at x lies between x - left and x + right. */
interface Reach {
  left: number
  right: number
}

/**
 * The least room anything takes, even an empty body.
 */
const COLUMN: Reach = { left: 0, right: L.columnWidth }

/** The steps run down one column. The body of a loop stands to its right, the branches of a condition side by side. */
export function layoutFlowGraph(nodeList: readonly TaskFlowNode[]) {
  const layout = new Layout(nodeList)
  layout.placeFlow()
  return { nodes: layout.nodes, edges: layout.edges }
}

class Layout {
  readonly nodes: FlowNodeDraft[] = []
  readonly edges: FlowEdgeDraft[] = []
  /**
   * stepReach needs the reach of a loop's body twice, once through bodyOffset, so without this map
   * the work would double at each level of nesting. The map lives as long as one layout, so it
   * can't outlast a change of the flow.
   */
  private readonly bodyReaches = new Map<TaskFlowNode, Reach>()

  constructor(private readonly nodeList: readonly TaskFlowNode[]) {}

  placeFlow() {
    const [root] = this.nodeList
    const x = L.mainColumnX + L.terminalColumnOffsetX
    // 72 + 48 + 84 puts the first step at y 204. In a flow without steps the end stands there, and
    // the start leads straight to it.
    const top = L.startY + L.startNodeHeight + L.verticalGapY
    this.addPoint(START_NODE_ID, Kind.START, x, L.startY)
    const steps = root && this.placeSequence(root, L.mainColumnX, top)
    this.addPoint(END_NODE_ID, Kind.END, x, steps?.nextY ?? top)
    this.connect('start-main', START_NODE_ID, steps?.entryId ?? END_NODE_ID, { parentId: 0, position: -1 })
    if (root && steps) this.connect('end-main', steps.exitId, END_NODE_ID, endOf(root))
  }

  /**
   * Places the children of a parent below one another and joins them. It returns nothing when
   * there are none, and callers then have to supply an end for their line.
   */
  private placeSequence(parent: TaskFlowNode, x: number, y: number): Placed | undefined {
    let placed: Placed | undefined
    for (const child of this.childrenOf(parent)) {
      const step = this.placeStep(child, x, placed?.nextY ?? y)
      // A position names the step after which a new one goes, so the line above the child at
      // position 2 carries 1.
      const before = { parentId: parent.id, position: (child.position ?? 0) - 1 }
      if (placed) this.connect('main', placed.exitId, step.entryId, before)
      // Exit and nextY come from the latest step, but the entry stays that of the first.
      placed = { ...step, entryId: placed?.entryId ?? step.entryId }
    }
    return placed
  }

  private placeStep(node: TaskFlowNode, x: number, y: number): Placed {
    if (node.option === OptionType.LOOP) return this.placeLoop(node, x, y)
    if (node.option === OptionType.IF_CONDITION) return this.placeCondition(node, x, y)
    return this.addCard(node, Kind.ACTION, x, y)
  }

  private placeLoop(loop: TaskFlowNode, x: number, y: number): Placed {
    const card = this.addCard(loop, Kind.LOOP, x, y)
    const bodyX = x + this.bodyOffset(loop)
    const bodyY = y + L.loopNodeHeight + L.loopBodyOffsetY
    const body = this.placeSequence(loop, bodyX, bodyY)
    // An empty body has no card to lead to, so a point takes its place. The line into the loop,
    // and the "+" on it, thus exist from the start.
    const entryId = body?.entryId ?? this.addPoint(`__loop_anchor__${loop.uid}`, Kind.ANCHOR, bodyX, bodyY)
    this.connect('loop-entry', loop.uid, entryId, frontOf(loop))
    if (!body) return card
    this.connect('loop-back', body.exitId, loop.uid, endOf(loop))
    // The exit stays the loop's own card: the flow runs on from there, to the left of the body,
    // and only nextY is moved below the body.
    return { ...card, nextY: body.nextY + L.loopReturnGapY }
  }

  private placeCondition(condition: TaskFlowNode, x: number, y: number): Placed {
    const card = this.addCard(condition, Kind.CONDITION, x, y)
    const columns = this.branchColumns(condition)
    // Without branches there is nothing to merge, and the condition counts as a plain card.
    if (columns.length === 0) return card
    const rowY = y + L.conditionNodeHeight + L.branchRowOffsetY
    const bodyY = rowY + L.branchNodeHeight + L.branchBodyOffsetY
    const ends = columns.map(({ branch, offset }, order) => {
      this.addCard(branch, Kind.BRANCH, x + offset, rowY, { branchOrder: order + 1, branchCount: columns.length })
      const place = { parentId: condition.id, position: branch.position ?? order }
      this.connect('branch-entry', condition.uid, branch.uid, place)
      const body = this.placeSequence(branch, x + offset, bodyY)
      if (body) this.connect('main', branch.uid, body.entryId, frontOf(branch))
      // An empty branch is left from its own card, and its bottom is where a body would have
      // begun.
      return { branch, exitId: body?.exitId ?? branch.uid, bottom: body?.nextY ?? bodyY }
    })
    // The longest branch decides, so the merge point lies below all of them. It stands at the
    // condition's own x, which lets the main column run on straight.
    const mergeY = Math.max(...ends.map(({ bottom }) => bottom)) + L.branchMergeGapY
    const mergeId = this.addPoint(`__merge__${condition.uid}`, Kind.MERGE, x, mergeY)
    for (const { branch, exitId } of ends) this.connect('branch-exit', exitId, mergeId, endOf(branch))
    return { entryId: condition.uid, exitId: mergeId, nextY: mergeY + L.mergeNodeHeight + L.verticalGapY }
  }

  /**
   * A body of plain steps has left 0 and stands at 320. One with a condition of three plain
   * branches reaches 260 to the left, so it moves to 260 + 160 = 420.
   */
  private bodyOffset(loop: TaskFlowNode) {
    return Math.max(L.nestedColumnOffsetX, this.bodyReach(loop).left + L.nestedClearanceX)
  }

  /** The branches stand as far apart as their bodies need, and their row is centred below the condition. */
  private branchColumns(condition: TaskFlowNode) {
    const columns: (Reach & { branch: TaskFlowNode; offset: number })[] = []
    for (const branch of this.childrenOf(condition)) {
      const reach = this.bodyReach(branch)
      const before = columns.at(-1)
      // Plain neighbours need 250 + 0 + 10 = 260, which is also the minimum. If the left one holds
      // a loop with a single action, it reaches 570 to the right and the gap grows to 580.
      const gap = before && Math.max(L.branchColumnGapX, before.right + reach.left + L.branchClearanceX)
      columns.push({ ...reach, branch, offset: (before?.offset ?? 0) + (gap ?? 0) })
    }
    // Half of the last offset is taken from each: 0 and 580 become -290 and 290.
    const middle = (columns.at(-1)?.offset ?? 0) / 2
    return columns.map(column => ({ ...column, offset: column.offset - middle }))
  }

  private bodyReach(parent: TaskFlowNode): Reach {
    const reach = this.bodyReaches.get(parent) ?? widest(this.childrenOf(parent).map(child => this.stepReach(child)))
    this.bodyReaches.set(parent, reach)
    return reach
  }

  /**
   * A loop takes 24 on its left for the way back; its body stands clear to the right and adds
   * nothing there. With one action inside, the right side is 320 + 250 = 570. For a condition each
   * branch's reach is shifted by its offset: two plain ones give left 130 and right 380.
   */
  private stepReach(node: TaskFlowNode): Reach {
    if (node.option === OptionType.LOOP)
      return { left: L.loopBackLaneX, right: this.bodyOffset(node) + this.bodyReach(node).right }
    if (node.option !== OptionType.IF_CONDITION) return COLUMN
    return widest(
      this.branchColumns(node).map(({ left, right, offset }) => ({ left: left - offset, right: right + offset })),
    )
  }

  /**
   * The sequence holds slots of nodeList, in order. A slot whose step isn't live, or that holds
   * the root, is dropped and gets neither card nor line.
   */
  private childrenOf({ sequence }: TaskFlowNode): TaskFlowNode[] {
    return sequence.flatMap(slot => {
      const child = this.nodeList[slot]
      return isLive(child) && child.option !== OptionType.ROOT ? child : []
    })
  }

  /**
   * A card is entered and left at the same node. The height comes from BOXES, so the next step
   * keeps its distance whatever the kind.
   */
  private addCard(flowNode: TaskFlowNode, kind: FlowCanvasNodeKind, x: number, y: number, more?: FlowNodeData): Placed {
    const id = flowNode.uid
    this.nodes.push({ id, kind, position: { x, y }, data: { flowNode, ...more } })
    return { entryId: id, exitId: id, nextY: y + BOXES[kind].height + L.verticalGapY }
  }

  /**
   * The empty data marks a point that is no step, and toCanvasNode makes such nodes unselectable.
   */
  private addPoint(id: string, kind: FlowCanvasNodeKind, x: number, y: number): string {
    this.nodes.push({ id, kind, position: { x, y }, data: {} })
    return id
  }

  private connect(role: FlowEdgeRole, source: string, target: string, place: InsertPosition) {
    // Ids count from 1 in the order of creation. buildFlowGraph compares lines place by place and
    // depends on this numbering.
    this.edges.push({ id: `flow-edge-${this.edges.length + 1}`, role, source, target, ...place })
  }
}

const frontOf = ({ id }: TaskFlowNode): InsertPosition => ({ parentId: id, position: -1 })

/**
 * Three entries give position 2, behind the last. An empty sequence gives -1, the same as frontOf.
 */
const endOf = ({ id, sequence }: TaskFlowNode): InsertPosition => ({ parentId: id, position: sequence.length - 1 })

/**
 * Takes the largest value of each side on its own. It starts from COLUMN, so no result is narrower
 * than one card, even for an empty list.
 */
const widest = (reaches: Reach[]): Reach =>
  reaches.reduce(
    (all, { left, right }) => ({ left: Math.max(all.left, left), right: Math.max(all.right, right) }),
    COLUMN,
  )

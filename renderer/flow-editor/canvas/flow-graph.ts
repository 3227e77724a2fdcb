/*
 * Turns the plain drafts from layoutFlowGraph into nodes and edges for React Flow. Each draft is
 * compared with its counterpart in the previous graph, and the old object is kept where nothing
 * differs. The sizes come from BOXES and the handles from handlesOf, which the cards use too, so
 * what is drawn and what the graph states agree.
 */
import { type Edge, MarkerType, type Node, Position } from '@xyflow/react'
import type { TaskFlowNode } from '../../../common/apps/task-document'
import type { InsertPosition } from '../model/tree'
import { getEdgeAppearance } from './edge-look'
import {
  BOXES,
  FlowCanvasNodeKind,
  type FlowEdgeDraft,
  type FlowEdgeRole,
  type FlowNodeData,
  type FlowNodeDraft,
  layoutFlowGraph,
} from './layout'

export type CanvasNode = Node<FlowNodeData, FlowCanvasNodeKind>
/**
 * Picking every key gives a mapped type, which fits the Record<string, unknown> that Edge demands
 * of its data; an interface would not.
 */
export type CanvasEdge = Edge<{ edgeRole: FlowEdgeRole } & Pick<InsertPosition, keyof InsertPosition>>

export interface FlowCanvasGraph {
  nodes: CanvasNode[]
  edges: CanvasEdge[]
}

/** Where lines meet a box. */
export function handlesOf(kind: FlowCanvasNodeKind) {
  const { width, height } = BOXES[kind]
  const handle = (type: 'source' | 'target', position: Position, x: number, y: number) => ({
    id: position,
    type,
    position,
    x,
    y,
    width: 0,
    height: 0,
  })
  // An action card of 250 by 96 is entered at (125, 0) and left at (125, 96). A loop, 118 high,
  // also has (250, 59) for the way into its body and (0, 59) for the way back.
  const upright = [handle('target', Position.Top, width / 2, 0), handle('source', Position.Bottom, width / 2, height)]
  if (kind !== FlowCanvasNodeKind.LOOP) return upright
  return [
    ...upright,
    handle('source', Position.Right, width, height / 2),
    handle('target', Position.Left, 0, height / 2),
  ]
}

/**
 * What is unchanged since the `previous` graph is handed over as the same object, and every box says its size and
 * handles itself. Otherwise the canvas measures all of them anew and remakes all lines, at each keystroke in a form.
 */
export function buildFlowGraph(nodeList: readonly TaskFlowNode[], previous?: FlowCanvasGraph): FlowCanvasGraph {
  const { nodes, edges } = layoutFlowGraph(nodeList)
  // Nodes are matched by id, because adding a step shifts their places in the list.
  const oldNodes = new Map(previous?.nodes.map(node => [node.id, node]))
  const graph = {
    nodes: nodes.map(draft => toCanvasNode(draft, oldNodes.get(draft.id))),
    edges: edges.map((draft, place) => toCanvasEdge(draft, previous?.edges[place])),
  }
  // The lengths must be compared as well: when the last line goes, all remaining ones may still
  // equal their old counterparts.
  const hasSameEdges =
    previous?.edges.length === edges.length && graph.edges.every((edge, place) => edge === previous.edges[place])
  return hasSameEdges ? { ...graph, edges: previous.edges } : graph
}

function toCanvasNode({ id, kind, position, data }: FlowNodeDraft, old?: CanvasNode): CanvasNode {
  // Fields are compared by identity, one level deep. An edit shows up only if the store puts a new
  // step object in place of the old one.
  if (old && old.type === kind && hasFields(old.position, position) && hasFields(old.data, data)) return old
  const box = BOXES[kind]
  return {
    id,
    type: kind,
    position,
    data,
    ...box,
    measured: box,
    handles: handlesOf(kind),
    selectable: data.flowNode !== undefined,
  }
}

function toCanvasEdge({ id, role, source, target, parentId, position }: FlowEdgeDraft, old?: CanvasEdge): CanvasEdge {
  const data = { edgeRole: role, parentId, position }
  // The id needs no comparison, as it is numbered by place and old is taken from the same place.
  // Handles and colour follow from the role, which is part of data.
  if (old?.data && hasFields(old, { source, target }) && hasFields(old.data, data)) return old
  const style = getEdgeAppearance(role)
  return {
    id,
    type: 'flowInsertEdge',
    source,
    target,
    sourceHandle: role === 'loop-entry' ? Position.Right : Position.Bottom,
    targetHandle: role === 'loop-back' ? Position.Left : Position.Top,
    style,
    markerEnd: { type: MarkerType.ArrowClosed, color: style.stroke },
    // A line tells a screen reader nothing: its "+" does.
    domAttributes: { 'aria-hidden': true },
    data,
  }
}

/**
 * Looks only at the keys of fields, so the record may hold more, as an edge does with its style
 * and marker.
 */
const hasFields = <Shape extends object>(record: Shape, fields: Partial<Shape>) =>
  Object.entries(fields).every(([key, value]) => Reflect.get(record, key) === value)

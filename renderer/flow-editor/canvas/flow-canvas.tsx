/*
 * Shows the flow of flowStore as a chart that can be panned and zoomed. Each change of the node
 * list is turned into a graph by buildFlowGraph, which gets the graph drawn before so that it can
 * reuse its objects. The chart waits until the frame has been measured and a first view is known.
 * After that, effects bring newly added steps into sight, and a card dragged over the frame can
 * pan the view. Clicks on the pane and on lines go back to the store as selection and insertion
 * point.
 */
import '@xyflow/react/dist/base.css'
import { Background, Panel, ReactFlow, ReactFlowProvider, useReactFlow, type Viewport } from '@xyflow/react'
import { Maximize, Minus, Plus } from 'lucide-react'
import { type DragEvent, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { usePageState } from '../../shell/stores/page-store'
import { Badge, IconButton } from '../../ui'
import { flowStore } from '../model/flow-store'
import { wsStore } from '../picker/picker-link'
import { flowCanvasNodeTypes } from './cards'
import { isInsertableEdgeRole } from './edge-look'
import { buildFlowGraph, type CanvasEdge, type FlowCanvasGraph } from './flow-graph'
import { flowCanvasEdgeTypes } from './insert-edge'
import { DRAG_TYPE } from './node-kinds'
import { NodeMenu } from './node-menu'
import { boundsOf, EdgePanning, MAX_ZOOM, MIN_ZOOM, overviewOf, revealing } from './viewport'

const PRO_OPTIONS = { hideAttribution: true }
/** The root, and the step that opens the page. */
const SLOTS_OF_NEW_FLOW = 2

export interface FlowCanvasProps {
  /** How much of the right side is hidden while a step is selected. */
  panelWidth: number
}

/**
 * Chart calls useReactFlow itself, outside ReactFlow, so the provider has to stand above it here.
 */
export const FlowCanvas = (props: FlowCanvasProps) => (
  <ReactFlowProvider>
    <NodeMenu>
      <Chart {...props} />
    </NodeMenu>
  </ReactFlowProvider>
)

function Chart({ panelWidth }: FlowCanvasProps) {
  const nodeList = usePageState(flowStore, state => state.nodeList)
  const drawn = useRef<FlowCanvasGraph>(undefined)
  // The previous graph is read from a ref and is no dependency: it only saves work and should not
  // cause any. The ref is written after the commit, so a render that React throws away never
  // counts as drawn.
  const graph = useMemo(() => buildFlowGraph(nodeList, drawn.current), [nodeList])
  const { getViewport, setViewport, zoomIn, zoomOut } = useReactFlow()
  const frame = useRef<HTMLDivElement>(null)
  const frameBox = () => frame.current?.getBoundingClientRect() ?? new DOMRect()

  // Known before the first card is drawn, so that only those in sight ever are.
  const [firstView, setFirstView] = useState<Viewport>()
  // Without a dependency list this runs after every commit, but sets the view only once. By then
  // the frame has its real size, and state set in a layout effect is rendered before the browser
  // paints, so the empty frame isn't seen.
  useLayoutEffect(() => {
    drawn.current = graph
    if (!firstView) setFirstView(overviewOf(graph.nodes, frameBox()))
  })

  // While picking, the user looks at Chrome, and should find the new step when he looks back.
  const knownSlots = useRef(nodeList.length)
  // Runs after each render, yet acts only when the list has grown: with 5 slots known and 6
  // present, nodeList[5] is the new step. The count is updated before any return, so a step is
  // followed once and later panning by the user is left alone. Of several added together, the
  // first is shown.
  useEffect(() => {
    const added = nodeList[knownSlots.current]
    knownSlots.current = nodeList.length
    const card = added && graph.nodes.find(({ id }) => id === added.uid)
    if (!card) return
    const { width, height } = frameBox()
    // The panel covers the right side while a step is selected, so only the width beside it counts
    // as visible.
    const hidden = flowStore.selectedNode ? panelWidth : 0
    void setViewport(revealing(boundsOf([card]), getViewport(), { width: width - hidden, height }))
  })

  // The initialiser makes one EdgePanning for the life of the chart, so it can work across the
  // many dragover events of one drag.
  const [panning] = useState(() => new EdgePanning())
  const onDragOver = (event: DragEvent) => {
    // During a dragover the browser tells the types but withholds the data, so the type is what
    // separates a card from a foreign drag.
    if (!event.dataTransfer.types.includes(DRAG_TYPE)) return
    event.preventDefault()
    event.dataTransfer.dropEffect = 'move'
    const box = frameBox()
    // Mouse positions count from the window: with the frame at x 200, a clientX of 500 lies at 300
    // in the frame.
    const pointer = { x: event.clientX - box.x, y: event.clientY - box.y }
    const next = panning.next(pointer, box, getViewport(), boundsOf(graph.nodes), event.timeStamp)
    if (next) void setViewport(next)
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only pans under a card that is being dragged.
    <div ref={frame} className="h-full bg-foreground-3" onDragOver={onDragOver}>
      {firstView && (
        <ReactFlow
          aria-label="流程图"
          nodes={graph.nodes}
          edges={graph.edges}
          nodeTypes={flowCanvasNodeTypes}
          edgeTypes={flowCanvasEdgeTypes}
          defaultViewport={firstView}
          minZoom={MIN_ZOOM}
          maxZoom={MAX_ZOOM}
          onlyRenderVisibleElements
          panOnScroll
          panOnScrollSpeed={1}
          zoomOnDoubleClick={false}
          nodesDraggable={false}
          nodesConnectable={false}
          nodesFocusable={false}
          edgesFocusable={false}
          elevateNodesOnSelect={false}
          disableKeyboardA11y
          deleteKeyCode={null}
          selectionKeyCode={null}
          panActivationKeyCode={null}
          forceColorMode="light"
          proOptions={PRO_OPTIONS}
          onPaneClick={clearSelection}
          onEdgeClick={pointAtEdge}
        >
          <Background gap={20} size={1} />
          <Panel position="top-left" className="flex flex-col rounded-lg border bg-background p-0.5 shadow-card">
            <IconButton label="放大" tooltipSide="right" icon={<Plus />} onClick={() => zoomIn()} />
            <IconButton label="缩小" tooltipSide="right" icon={<Minus />} onClick={() => zoomOut()} />
            <IconButton
              label="适应画布"
              tooltipSide="right"
              icon={<Maximize />}
              onClick={() => setViewport(overviewOf(graph.nodes, frameBox()))}
            />
          </Panel>
          <Panel position="bottom-left" className="flex rounded-sm bg-background">
            <LinkState />
          </Panel>
          {nodeList.length <= SLOTS_OF_NEW_FLOW && (
            <Panel position="bottom-center" className="text-muted-foreground text-sm">
              选好工作目录，再双击“打开网页”，就可以在 Chrome 里点选元素
            </Panel>
          )}
        </ReactFlow>
      )}
    </div>
  )
}

const clearSelection = () => flowStore.setSelectedNode(null)

/**
 * A click on a line moves the insertion point just as its "+" does, but opens no menu.
 */
function pointAtEdge(_event: unknown, { data }: CanvasEdge) {
  if (data && isInsertableEdgeRole(data.edgeRole)) flowStore.setInsertPosition(data.parentId, data.position)
}

/**
 * A component of its own, so that a change of the connection redraws the badge and not the whole
 * chart.
 */
function LinkState() {
  const connected = usePageState(wsStore, state => state.connected)
  return (
    <Badge role="status" tone={connected ? 'brand' : 'danger'}>
      {connected ? '已连接' : '未连接'}
    </Badge>
  )
}

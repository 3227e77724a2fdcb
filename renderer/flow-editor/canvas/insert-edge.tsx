/*
 * Draws a line of the flow and, where a step may go, the "+" button on it. The corners and the
 * button's place come from routeEdge, and the line's data says which place in the flow it stands
 * for. The button sets that place as insertion point in flowStore when its menu opens or a card is
 * dragged over it. Choosing an entry adds a step there, and dropping a card moves that card there.
 */
import { BaseEdge, EdgeLabelRenderer, type EdgeProps, type EdgeTypes } from '@xyflow/react'
import { Plus } from 'lucide-react'
import { type DragEvent, memo, type SyntheticEvent } from 'react'
import { usePageState } from '../../shell/stores/page-store'
import { cn, IconButton, Menu } from '../../ui'
import { flowStore } from '../model/flow-store'
import type { InsertPosition } from '../model/tree'
import { isInsertableEdgeRole, type Point, roundedPath, routeEdge } from './edge-look'
import type { CanvasEdge } from './flow-graph'
import { DRAG_TYPE, operationButtons } from './node-kinds'

/**
 * The first translate shifts the element by half its own size, the second to the point, so the
 * point is its centre whatever the size.
 */
const centredOn = ({ x, y }: Point) => ({ transform: `translate(-50%, -50%) translate(${x}px, ${y}px)` })

/** React hands the events of button and menu on to the line, whose click would set the insertion point back. */
const keepFromLine = (event: SyntheticEvent) => event.stopPropagation()

/**
 * EdgeLabelRenderer puts its children in a layer above the lines that lets the pointer through, so
 * the button's box has to switch pointer events on again.
 */
function InsertEdge({ sourceX, sourceY, targetX, targetY, markerEnd, style, data }: EdgeProps<CanvasEdge>) {
  if (!data) return null
  const { edgeRole, parentId, position } = data
  const { corners, button } = routeEdge(edgeRole, { x: sourceX, y: sourceY }, { x: targetX, y: targetY })
  // For a loop-back line this is the first bend, below the last step of the body. The label sits
  // 64 to the left of it, on the level piece.
  const turn = corners[1]
  return (
    <>
      <BaseEdge path={roundedPath(corners)} markerEnd={markerEnd} style={style} />
      {isInsertableEdgeRole(edgeRole) && (
        <EdgeLabelRenderer>
          {edgeRole === 'loop-back' && turn && (
            <span
              className="absolute rounded-sm bg-background/95 px-1.5 font-semibold text-brand-text text-xs"
              style={centredOn({ x: turn.x - 64, y: turn.y })}
            >
              循环
            </span>
          )}
          <div className="absolute" style={centredOn(button)}>
            <InsertButton parentId={parentId} position={position} />
          </div>
        </EdgeLabelRenderer>
      )}
    </>
  )
}

/** The one at the insertion point is filled: what is picked in Chrome lands there. */
const InsertButton = memo(({ parentId, position }: InsertPosition) => {
  // The answer is a boolean and both props are plain values, so a button isn't redrawn by its
  // parent when its line merely moves.
  const isCurrent = usePageState(
    flowStore,
    ({ insertPosition }) => insertPosition.parentId === parentId && insertPosition.position === position,
  )
  const pointHere = () => flowStore.setInsertPosition(parentId, position)
  // Serves dragenter and dragover alike, since the browser allows a drop only where these are
  // cancelled. Foreign drags are left uncancelled.
  const acceptCard = (event: DragEvent) => {
    if (!event.dataTransfer.types.includes(DRAG_TYPE)) return
    event.preventDefault()
    pointHere()
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only widens the place where a card can be dropped.
    // biome-ignore lint/a11y/useKeyWithClickEvents: the same.
    <div
      className="nopan pointer-events-auto flex px-6 py-2"
      onClick={keepFromLine}
      onDragEnter={acceptCard}
      onDragOver={acceptCard}
      onDrop={event => {
        // The data becomes readable only at the drop. A drag without a card gives an empty string
        // and is ignored, while index 0 arrives as "0", which is truthy.
        const index = event.dataTransfer.getData(DRAG_TYPE)
        if (index) flowStore.moveElement(Number(index), parentId, position)
      }}
    >
      <Menu
        onOpenChange={open => open && pointHere()}
        entries={operationButtons.map(({ option, Icon, label }) => ({
          label,
          icon: <Icon />,
          onSelect() {
            // addElement is told only the kind of step, so the place has to be set first.
            pointHere()
            flowStore.addElement(option)
          },
        }))}
        trigger={
          <IconButton
            label="插入流程节点"
            size="xs"
            variant="plain"
            icon={<Plus />}
            className={cn(
              'rounded-full',
              isCurrent ? 'border-brand bg-brand! text-brand-foreground!' : 'bg-background! hover:border-brand',
            )}
          />
        }
      />
    </div>
  )
})

/**
 * The key has to equal the type that toCanvasEdge gives each edge.
 */
export const flowCanvasEdgeTypes: EdgeTypes = { flowInsertEdge: InsertEdge }

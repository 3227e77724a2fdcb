/*
 * Draws the boxes of the flow canvas and maps each canvas node kind to its component through
 * flowCanvasNodeTypes. A step's card takes its step from the node's data, adds its own badge,
 * detail text and buttons to the shared Card, and gets hidden handles from withHandles so that
 * lines can attach. Clicks, keys and buttons act on flowStore, and the selected look is read back
 * from that store rather than from the canvas library. A dragged card carries its index under
 * DRAG_TYPE, which the drop targets on the lines read.
 */
import { Handle, type NodeProps, type NodeTypes } from '@xyflow/react'
import { ArrowDown, ArrowUp, Flag, type LucideIcon, Plus, Square, Trash2 } from 'lucide-react'
import { type ComponentProps, type ComponentType, memo, type ReactNode } from 'react'
import { TrialType } from '../../../common/apps/designer-messages'
import { readStep } from '../../../common/apps/flow-steps'
import type { TaskFlowNode } from '../../../common/apps/task-document'
import { usePageState } from '../../shell/stores/page-store'
import { cn, EllipsisText, IconButton, type IconButtonProps } from '../../ui'
import { flowStore } from '../model/flow-store'
import { getConditionTitle, getLoopTypeTitle } from '../model/node-texts'
import type { InsertPosition } from '../model/tree'
import { wsStore } from '../picker/picker-link'
import { type CanvasNode, handlesOf } from './flow-graph'
import { FLOW_CANVAS_LAYOUT, type FlowNodeData, FlowCanvasNodeKind as Kind } from './layout'
import { DRAG_TYPE, getNodeIcon, getOptionLabel } from './node-kinds'

/**
 * The picked div props reach the outer element. Others, such as onClick, are left out because Card
 * sets them itself.
 */
interface CardProps extends Pick<ComponentProps<'div'>, 'className' | 'style' | 'draggable' | 'onDoubleClick'> {
  node: TaskFlowNode
  badgeLook: string
  category?: string
  detail?: string
  buttons?: ReactNode
  /** Where new steps go once it is chosen. */
  insertAt?: InsertPosition
}

/**
 * The order of attributes matters: draggable stands before the spread props, so BranchNode can
 * turn it off, while role, click and key handling stand after them and can't be replaced by a
 * caller.
 */
function Card({
  node,
  badgeLook,
  category = getOptionLabel(node.option),
  detail,
  buttons,
  insertAt,
  className,
  ...props
}: CardProps) {
  const Icon = getNodeIcon(node.option)
  // Yields a boolean instead of the index: when the selection moves from 3 to 5, the result
  // changes for cards 3 and 5 alone.
  const selected = usePageState(flowStore, state => state.selectedNodeIndex === node.index)
  const choose = () => {
    flowStore.setSelectedNode(node.index)
    if (insertAt) flowStore.setInsertPosition(insertAt.parentId, insertAt.position)
  }
  return (
    // biome-ignore lint/a11y/useSemanticElements: it holds buttons, so it can't be one, and it is no group of fields.
    <div
      draggable
      {...props}
      role="group"
      aria-label={`${node.title} #${node.id}`}
      aria-current={selected || undefined}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard chooses it and opens its menu.
      tabIndex={0}
      data-node-index={node.index}
      onClick={choose}
      onKeyDown={event => {
        // Keys pressed on a button inside the card bubble up to here. Without comparing the two
        // targets, Enter on such a button would choose the card as well.
        if (event.target === event.currentTarget && (event.key === 'Enter' || event.key === ' ')) choose()
      }}
      onDragStart={({ dataTransfer }) => {
        // A drag carries text only, so the index is written as a string and InsertButton turns it
        // back with Number.
        dataTransfer.setData(DRAG_TYPE, String(node.index))
        dataTransfer.effectAllowed = 'move'
      }}
      className={cn(
        'nopan mx-auto flex h-full cursor-pointer flex-col justify-center gap-1 rounded-lg border border-field-border bg-background px-3 text-foreground shadow-card transition-[border-color,box-shadow]',
        selected ? 'border-brand ring-3 ring-brand/15' : 'hover:border-foreground-30',
        className,
      )}
    >
      <div className="flex items-center gap-2 text-muted-foreground text-xs">
        <span className={cn('flex size-8 shrink-0 items-center justify-center rounded-md', badgeLook)}>
          <Icon className="size-4" />
        </span>
        <span className="shrink-0">
          {category} <span className="tabular-nums">#{node.id}</span>
        </span>
        {buttons && <span className="-mr-1 ml-auto flex">{buttons}</span>}
      </div>
      <EllipsisText className="font-medium text-base">{node.title}</EllipsisText>
      {detail && <EllipsisText className="-mt-1 text-muted-foreground text-xs">{detail}</EllipsisText>}
    </div>
  )
}

const CardButton = ({ onPress, ...button }: IconButtonProps & { onPress: () => void }) => (
  <IconButton
    {...button}
    size="xs"
    onClick={event => {
      // The card's own click handler sits further up. Without this stop, pressing a button would
      // also choose the step, even one that the button has just deleted.
      event.stopPropagation()
      onPress()
    }}
  />
)

/**
 * The canvas data may lack a flowNode, but a step's card can't do without one. The check is made
 * once, in card below, which passes it on as node.
 */
type StepProps = Omit<FlowNodeData, 'flowNode'> & { node: TaskFlowNode }

const BRANCH_BADGE = 'bg-warning/11 text-warning-text'

/**
 * Choosing a step puts the insertion point right behind it in the same parent, since a position
 * names the step after which new ones go: behind the step at position 2 is position 2. A missing
 * position counts as 0.
 */
const ActionNode = ({ node }: StepProps) => (
  <Card
    node={node}
    badgeLook="bg-foreground-5 text-foreground"
    insertAt={{ parentId: node.parentId, position: node.position ?? 0 }}
    className={cn(node.isInLoop && 'border-l-4 border-l-foreground!')}
    onDoubleClick={() => wsStore.trialRun(node, TrialType.RUN)}
  />
)

/**
 * Position -1 is the place before the first step of the body, the same one that the loop-entry
 * line carries.
 */
const LoopNode = ({ node }: StepProps) => (
  <Card
    node={node}
    badgeLook="bg-brand/9 text-brand-text"
    detail={getLoopTypeTitle(readStep(node).loopType)}
    insertAt={{ parentId: node.id, position: -1 }}
  />
)

/**
 * No insertAt is given here: the children of a condition are its branches, and steps go inside
 * those.
 */
const ConditionNode = ({ node }: StepProps) => (
  <Card
    node={node}
    badgeLook={BRANCH_BADGE}
    detail="条件分支将从这里展开并在下方汇合"
    buttons={
      <CardButton label="添加条件分支" icon={<Plus />} onPress={() => flowStore.addConditionBranch(node.index)} />
    }
  />
)

/**
 * The card is 220 wide in a box of 250 and centred there, 15 free on each side, so handles in the
 * middle of the box still meet it. It can't be dragged; the arrows move it instead. Moving up is
 * disabled at position 0, and the delete button appears from three branches on, so that at least
 * two remain after its use.
 */
const BranchNode = ({ node, branchOrder, branchCount = 0 }: StepProps) => (
  <Card
    node={node}
    badgeLook={BRANCH_BADGE}
    category={`${getOptionLabel(node.option)} ${branchOrder ?? '-'}`}
    detail={getConditionTitle(readStep(node).class)}
    insertAt={{ parentId: node.id, position: -1 }}
    draggable={false}
    className="border-dashed"
    style={{ width: FLOW_CANVAS_LAYOUT.branchWidth }}
    buttons={
      <>
        <CardButton
          label="上移分支"
          icon={<ArrowUp />}
          disabled={!node.position}
          onPress={() => flowStore.moveBranchUp(node.index)}
        />
        <CardButton label="下移分支" icon={<ArrowDown />} onPress={() => flowStore.moveBranchDown(node.index)} />
        {branchCount > 2 && (
          <CardButton
            label="删除分支"
            icon={<Trash2 className="text-destructive" />}
            onPress={() => flowStore.deleteElement(node.index)}
          />
        )}
      </>
    }
  />
)

/**
 * The two ends belong to no step, so they do without Card and can be neither chosen nor dragged.
 */
const Terminal = ({ Icon, label }: { Icon: LucideIcon; label: string }) => (
  <div className="flex h-full items-center justify-center gap-2 rounded-full border border-field-border bg-background font-medium text-base text-foreground shadow-card">
    <Icon className="size-4 text-muted-foreground" />
    {label}
  </div>
)

/** As a style, since the library's rules win over our classes. */
const POINT = { minWidth: 0, minHeight: 0, visibility: 'hidden' } as const

/** The canvas measures the handles, so they stand exactly where the graph says. */
function withHandles(kind: Kind, draw: (data: FlowNodeData) => ReactNode) {
  // Built once for each kind, not for each node, as the handles depend on the kind alone. Their
  // ids are the sides of the box, which toCanvasEdge names as sourceHandle and targetHandle.
  const handles = handlesOf(kind).map(({ id, type, position }) => (
    <Handle key={id} id={id} type={type} position={position} isConnectable={false} aria-hidden style={POINT} />
  ))
  // Comparing data by identity is enough, because toCanvasNode hands over the old node while
  // nothing in it has changed, and draw looks at nothing but data. Whatever a card is to show must
  // therefore pass through data or a store.
  return memo(
    ({ data }: NodeProps<CanvasNode>) => (
      <>
        {draw(data)}
        {handles}
      </>
    ),
    (before, after) => before.data === after.data,
  )
}

/**
 * A node without a step draws only its handles. For a branch, its number and the count of its
 * siblings go on as props.
 */
const card = (kind: Kind, Step: ComponentType<StepProps>) =>
  withHandles(kind, ({ flowNode, ...branch }) => flowNode && <Step node={flowNode} {...branch} />)

/**
 * The keys have to match the type that toCanvasNode writes into each node. The object stands
 * outside any component because React Flow expects the same one at every render. An anchor draws
 * nothing and is there for its handles: it gives the line into an empty loop an end.
 */
export const flowCanvasNodeTypes: NodeTypes = {
  [Kind.START]: withHandles(Kind.START, () => <Terminal Icon={Flag} label="开始" />),
  [Kind.END]: withHandles(Kind.END, () => <Terminal Icon={Square} label="结束" />),
  [Kind.ACTION]: card(Kind.ACTION, ActionNode),
  [Kind.LOOP]: card(Kind.LOOP, LoopNode),
  [Kind.CONDITION]: card(Kind.CONDITION, ConditionNode),
  [Kind.BRANCH]: card(Kind.BRANCH, BranchNode),
  [Kind.MERGE]: withHandles(Kind.MERGE, () => <div className="mx-auto size-3 rounded-full bg-flow-edge" />),
  [Kind.ANCHOR]: withHandles(Kind.ANCHOR, () => null),
}

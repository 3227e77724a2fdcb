/*
 * Lets the user reorder a task's input variables and edit how a run asks for each, next to a
 * preview. Opening takes a snapshot of the store into local state: a map holds one working copy
 * per variable id, and a separate list of ids holds the order, so dragging a row and editing its
 * settings change different state. The left list sets order and selection, the right panel
 * replaces the selected copy, and the middle draws the copies in order. Saving syncs the store
 * first and then merges the ordered copies into its current list.
 */
import { GripVertical } from 'lucide-react'
import { Reorder, useDragControls } from 'motion/react'
import { useState } from 'react'
import type { GlobalParam } from '../../../../common/run-params'
import { Button, cn, Dialog, EllipsisText } from '../../../ui'
import { taskStore } from '../../model/task-store'
import { InputControlSettingsPanel } from './control-settings'
import { PreviewControl } from './preview'
import { isInput, reorderIdsByIndex, sortParamsForDisplay, withEditedInputs, workingCopyOf } from './variable-rules'

/** Open for as long as it is drawn. Nothing reaches the task before "保存". */
export function AppInputSettingsModal({ onClose }: { onClose: () => void }) {
  // The initialiser runs on the first render alone, so store changes made while the dialog is open
  // don't disturb what is being edited; save reconciles them.
  const [inputs, setInputs] = useState(() => {
    const params = sortParamsForDisplay(taskStore.state.globalParams.filter(isInput))
    return new Map(params.map(param => [param.id, { param, copy: workingCopyOf(param) }]))
  })
  // The order is kept as ids because an edit replaces the entry object, while the id stays the
  // same for Reorder to follow.
  const [order, setOrder] = useState([...inputs.keys()])
  // With no inputs, order[0] is undefined, so nothing is selected and a hint takes the place of
  // the settings panel.
  const [selectedId, setSelectedId] = useState(order[0])
  // flatMap drops the empty array that stands in for an id without an entry, so the result needs
  // no check for undefined.
  const ordered = order.flatMap(id => inputs.get(id) ?? [])
  const selected = ordered.find(({ param }) => param.id === selectedId)

  const save = () => {
    // Picking in Chrome goes on while this dialog is open.
    taskStore.syncInputVariables()
    // The list is read from the store here, after the sync, and not from the snapshot. Entries are
    // matched by id.
    taskStore.setGlobalParams(withEditedInputs(taskStore.state.globalParams, ordered))
    onClose()
  }

  return (
    <Dialog
      open
      onOpenChange={onClose}
      title="应用输入参数设置"
      width={1000}
      dismissible={false}
      bodyClassName="grid h-140 flex-initial grid-cols-[180px_minmax(0,1fr)_300px] grid-rows-[minmax(0,1fr)] overflow-hidden border-t p-0"
      footer={
        <>
          <Button onClick={onClose}>取消</Button>
          <Button variant="primary" onClick={save}>
            保存
          </Button>
        </>
      }
    >
      {ordered.length === 0 ? (
        <Hint>暂无输入变量</Hint>
      ) : (
        <Reorder.Group
          aria-label="输入变量"
          axis="y"
          layoutScroll
          values={order}
          onReorder={setOrder}
          className="overflow-y-auto p-2"
        >
          {ordered.map(({ param }, index) => (
            <SortableNavItem
              key={param.id}
              param={param}
              selected={param.id === selectedId}
              onSelect={() => setSelectedId(param.id)}
              onStep={step => setOrder(reorderIdsByIndex(order, index, index + step))}
            />
          ))}
        </Reorder.Group>
      )}
      <section
        aria-label="应用输入预览"
        className="flex flex-col gap-4 overflow-y-auto border-x bg-foreground-3 px-6 py-4"
      >
        <h3 className="text-muted-foreground">应用输入预览</h3>
        {ordered.map(input => (
          <PreviewControl key={input.param.id} {...input} />
        ))}
      </section>
      {selected ? (
        <div key={selected.param.id} className="flex flex-col gap-4 overflow-y-auto p-4">
          <InputControlSettingsPanel
            {...selected}
            onChange={copy => setInputs(before => new Map(before).set(selected.param.id, { ...selected, copy }))}
          />
        </div>
      ) : (
        <Hint>请从左侧选择变量</Hint>
      )}
    </Dialog>
  )
}

const Hint = ({ children }: { children: string }) => <p className="p-6 text-center text-muted-foreground">{children}</p>

interface SortableNavItemProps {
  param: GlobalParam
  selected: boolean
  onSelect: () => void
  /** The arrow keys on the handle move it too. */
  onStep: (step: 1 | -1) => void
}

function SortableNavItem({ param, selected, onSelect, onStep }: SortableNavItemProps) {
  // The drag starts by hand from the grip. With dragListener off, pressing the name selects the
  // row and doesn't move it.
  const controls = useDragControls()
  return (
    <Reorder.Item
      value={param.id}
      dragListener={false}
      dragControls={controls}
      whileDrag={{ boxShadow: '0 0 0 1px var(--brand)' }}
      className="relative rounded-md bg-background"
    >
      <div
        className={cn('flex h-8 select-none rounded-md', selected ? 'bg-brand/9 text-brand-text' : 'hover:bg-hover')}
      >
        <button
          type="button"
          aria-label={`调整顺序：${param.name}`}
          className="cursor-grab touch-none rounded-md px-1.5 text-muted-foreground"
          onPointerDown={event => controls.start(event)}
          onKeyDown={event => {
            // Other keys pass through untouched, so Tab still leaves the handle.
            if (event.key !== 'ArrowUp' && event.key !== 'ArrowDown') return
            // Keeps the arrow key from scrolling the list as well.
            event.preventDefault()
            // Up on the first row asks for index -1, where reorderIdsByIndex finds no id and
            // leaves the order as it was.
            onStep(event.key === 'ArrowUp' ? -1 : 1)
          }}
        >
          <GripVertical className="size-3.5" />
        </button>
        <button
          type="button"
          aria-current={selected || undefined}
          className="min-w-0 flex-1 rounded-md pr-2 text-left"
          onClick={onSelect}
        >
          <EllipsisText>{param.name}</EllipsisText>
        </button>
      </div>
    </Reorder.Item>
  )
}

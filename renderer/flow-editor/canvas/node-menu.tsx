/*
 * Wraps the canvas in a single context menu whose entries follow the selected node. A right click
 * first selects the card under the pointer in the flow store, and the component then draws again
 * with the entries for that node. The actions go back to the flow store, or to wsStore for trial
 * runs and marking.
 */
import { ArrowDown, ArrowUp, Copy, Play, Search, Trash2 } from 'lucide-react'
import type { MouseEvent, ReactNode } from 'react'
import { TrialType } from '../../../common/apps/designer-messages'
import { StructureType, type TaskFlowNode } from '../../../common/apps/task-document'
import { appToast } from '../../shell/feedback/toast'
import { usePageState } from '../../shell/stores/page-store'
import { ContextMenu, type MenuAction, type MenuEntry } from '../../ui'
import { flowStore, selectedNodeOf } from '../model/flow-store'
import { wsStore } from '../picker/picker-link'
import { canMark, canTrialRun } from './node-kinds'

/** One menu for all cards of the canvas inside it. */
export function NodeMenu({ children }: { children: ReactNode }) {
  const node = usePageState(flowStore, selectedNodeOf)
  return (
    <ContextMenu entries={node ? entriesFor(node) : []}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the event comes from a card, which the keyboard reaches. */}
      <div className="h-full" onContextMenu={selectCard}>
        {children}
      </div>
    </ContextMenu>
  )
}

/** Beside the cards no menu opens, neither ours nor the system's. */
function selectCard(event: MouseEvent) {
  // The click may land on an icon or text inside a card, so the search goes up to the element that
  // carries the index.
  const card = event.target instanceof Element ? event.target.closest<HTMLElement>('[data-node-index]') : null
  if (card) flowStore.setSelectedNode(Number(card.dataset.nodeIndex))
  else event.preventDefault()
}

function entriesFor(node: TaskFlowNode): MenuEntry[] {
  const { index, type, position } = node
  const copy = () => {
    // The paste takes no index, so it relies on the copy made just before it.
    flowStore.copyElement(index)
    flowStore.pasteElement()
    appToast.success('已复制')
  }
  const remove = () => {
    // Success is reported only when the store says that the element was deleted.
    if (flowStore.deleteElement(index)) appToast.success('删除成功')
  }
  const isBranch = type === StructureType.CONDITION
  const groups: (MenuAction | false)[][] = [
    [
      canTrialRun(node) && {
        label: '试运行节点',
        icon: <Play />,
        onSelect: () => wsStore.trialRun(node, TrialType.RUN),
      },
      canMark(node) && { label: '标记节点', icon: <Search />, onSelect: () => wsStore.trialRun(node, TrialType.MARK) },
    ],
    [type === StructureType.SEQUENCE && { label: '复制', icon: <Copy />, onSelect: copy }],
    [
      isBranch && {
        label: '上移分支',
        icon: <ArrowUp />,
        disabled: !position,
        onSelect: () => flowStore.moveBranchUp(index),
      },
      isBranch && { label: '下移分支', icon: <ArrowDown />, onSelect: () => flowStore.moveBranchDown(index) },
    ],
    [{ label: '删除', icon: <Trash2 />, danger: true, onSelect: remove }],
  ]
  // The false entries go first, because only then can a group be seen to be empty. Dropping empty
  // groups before placing separators keeps a separator from standing first or twice in a row. A
  // sequence node that can be neither tried nor marked gets copy, a separator and delete.
  return groups
    .map(group => group.filter(entry => entry !== false))
    .filter(group => group.length > 0)
    .flatMap((group, place): MenuEntry[] => (place > 0 ? ['separator', ...group] : group))
}

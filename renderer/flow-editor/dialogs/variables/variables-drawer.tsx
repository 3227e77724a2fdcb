/*
 * Draws the button and the side sheet that lists the input variables, and opens the dialogs that
 * add, edit and configure them. The list is read live from the task store, so what a dialog or a
 * deletion writes there shows up without being handed back. A single piece of state says which
 * dialog is open, which rules out two at once. Opening and closing the sheet both sync the store's
 * input variables first.
 */
import { Braces, Pencil, Plus, Settings2, Trash2 } from 'lucide-react'
import { useState } from 'react'
import type { GlobalParam } from '../../../../common/run-params'
import { confirm } from '../../../shell/feedback/confirm'
import { usePageState } from '../../../shell/stores/page-store'
import { Badge, Button, EllipsisText, EmptyState, IconButton, Sheet, Tabs } from '../../../ui'
import { isNodeBound } from '../../model/input-variables'
import { taskStore } from '../../model/task-store'
import { AppInputSettingsModal } from './input-settings-modal'
import { VariableDialog } from './variable-dialog'
import { DATA_TYPE_LABELS, isInput, sortParamsForDisplay } from './variable-rules'

/**
 * With one tab that is fixed as the selected one, the change handler of Tabs has nothing to do.
 */
const TABS = [{ value: 'input', label: '输入变量' }]

/** The button "变量" and all that lies behind it. */
export function VariablesDrawer({ disabled }: { disabled?: boolean }) {
  const params = usePageState(taskStore, state => state.globalParams)
  // Sorting makes a copy, so the order shown here can differ from the store's, which stays as it
  // is.
  const inputs = sortParamsForDisplay(params.filter(isInput))
  const [open, setOpen] = useState(false)
  // No value means no dialog, 'add' opens an empty variable form, 'settings' opens the input
  // settings, and a variable opens the form for that one. The variable is the entry as it was when
  // clicked and doesn't follow later changes in the store.
  const [dialog, setDialog] = useState<'add' | 'settings' | GlobalParam>()
  const closeDialog = () => setDialog(undefined)
  const changeOpen = (next: boolean) => {
    // Runs before the open state changes, so the sheet appears with a list that has already been
    // synced.
    taskStore.syncInputVariables()
    setOpen(next)
  }
  return (
    <>
      <Button icon={<Braces />} disabled={disabled} onClick={() => changeOpen(true)}>
        变量
      </Button>
      <Sheet
        open={open}
        onOpenChange={changeOpen}
        title="变量列表"
        description="管理应用输入变量及其运行时控件。"
        width={440}
        bodyClassName="relative"
      >
        <Tabs label="变量类型" items={TABS} value="input" onValueChange={() => {}}>
          <VariableList params={inputs} onEdit={setDialog} />
        </Tabs>
        <div className="absolute top-1.5 right-5 flex gap-1">
          {inputs.length > 0 && (
            <IconButton label="输入参数设置" icon={<Settings2 />} onClick={() => setDialog('settings')} />
          )}
          <IconButton label="添加变量" icon={<Plus />} onClick={() => setDialog('add')} />
        </div>
        {dialog === 'settings' ? (
          <AppInputSettingsModal onClose={closeDialog} />
        ) : (
          dialog && <VariableDialog edited={dialog === 'add' ? undefined : dialog} onClose={closeDialog} />
        )}
      </Sheet>
    </>
  )
}

/**
 * A variable bound to a node can be edited here but not deleted; its badge names the node it
 * belongs to.
 */
function VariableList({ params, onEdit }: { params: GlobalParam[]; onEdit: (param: GlobalParam) => void }) {
  if (params.length === 0) return <EmptyState title="暂无变量" />
  return (
    <ul>
      {params.map(param => (
        <li key={param.id} className="flex items-center gap-1 border-b py-2.5">
          <div className="flex min-w-0 flex-1 flex-col gap-0.5">
            <div className="flex items-center gap-2">
              <EllipsisText className="font-medium">{param.name}</EllipsisText>
              {isNodeBound(param) && <Badge className="max-w-1/2">节点：{param.binding.nodeName}</Badge>}
            </div>
            <p className="text-muted-foreground text-xs">
              数据类型: {DATA_TYPE_LABELS[param.dataType] ?? param.dataType}
            </p>
          </div>
          <IconButton label={`编辑 ${param.name}`} tooltip="编辑" icon={<Pencil />} onClick={() => onEdit(param)} />
          <IconButton
            label={`删除 ${param.name}`}
            tooltip="删除"
            icon={<Trash2 />}
            disabled={isNodeBound(param)}
            onClick={() => askToDelete(param)}
          />
        </li>
      ))}
    </ul>
  )
}

/**
 * Keeps just the id and the name from the row. The store isn't touched until the user confirms,
 * and the id then decides what goes, even if the entry was replaced while the question was open.
 */
const askToDelete = ({ id, name }: GlobalParam) =>
  confirm({
    title: '删除变量',
    description: `确定删除变量 ${name} 吗?`,
    confirmLabel: '删除',
    intent: 'destructive',
    // The drawer subscribes to the store's list, so the row disappears without a call back to it.
    onConfirm: () => taskStore.removeGlobalParam(id),
  })

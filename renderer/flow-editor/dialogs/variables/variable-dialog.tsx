/*
 * Adds a variable to the task or edits an existing one. The form's values are the state that the
 * rest follows: the data type picks the control for the default value, and changing the type
 * resets that default, so a value of the old type isn't left in the new control. Submitting
 * validates, turns the default into its stored form, derives the input settings from the new
 * fields and the earlier variable, and then replaces the entry with that id or adds a new one.
 * Only after the store is written does a submit close the dialog.
 */
import { type GlobalParam, parseStoredGlobalParamValue, serializeGlobalParamValue } from '../../../../common/run-params'
import { appToast } from '../../../shell/feedback/toast'
import { usePageState } from '../../../shell/stores/page-store'
import { Button, Dialog, Input, Textarea } from '../../../ui'
import { TaskFlowNumberInput, TaskFlowSelect, TaskFlowTags } from '../../forms/kit/controls'
import type { FormValues } from '../../forms/kit/form-instance'
import { TaskFlowField, TaskFlowForm, useTaskFlowForm } from '../../forms/kit/task-flow-form'
import { isNodeBound } from '../../model/input-variables'
import { taskStore } from '../../model/task-store'
import { INPUT_DATA_TYPE_OPTIONS, inputConfigFor } from './variable-rules'

type DataType = GlobalParam['dataType']

/**
 * Starting defaults after a change of data type. A type that isn't listed, such as text, gets
 * undefined.
 */
const FIRST_DEFAULTS: Partial<Record<DataType, unknown>> = { boolean: true, number: 0, list: [] }

/**
 * The controls get their value and change handler from the TaskFlowField around them, which is why
 * none are passed here. A type without a branch of its own falls through to plain text.
 */
function renderDefaultValueInput(dataType: DataType) {
  if (dataType === 'number') return <TaskFlowNumberInput step="any" placeholder="请输入默认值" />
  if (dataType === 'boolean')
    return <TaskFlowSelect options={[true, false].map(value => ({ value, label: String(value) }))} />
  if (dataType === 'list') return <ListItems />
  return <Textarea placeholder="请输入默认值" className="max-h-48" />
}

/** The field drops an item that it already has, and then reports the list as it was. */
const ListItems = ({ value, onChange, ...field }: { value?: unknown; onChange?: (items: string[]) => void }) => (
  <TaskFlowTags
    {...field}
    value={value}
    onChange={items => {
      // An unchanged length means the item was refused: with a and b in the list, entering a again
      // reports two items and warns, while removing b reports one and doesn't.
      if (Array.isArray(value) && items.length === value.length) appToast.warning('列表项不能重复')
      onChange?.(items)
    }}
  />
)

export interface VariableDialogProps {
  /** None to add one. */
  edited?: GlobalParam
  onClose: () => void
}

export function VariableDialog({ edited, onClose }: VariableDialogProps) {
  // A new variable starts as a text input. For an existing one the stored default is parsed into
  // the kind of value its control works with.
  const form = useTaskFlowForm(() => ({
    varType: edited?.varType ?? 'input',
    name: edited?.name ?? '',
    dataType: edited?.dataType ?? 'text',
    defaultValue: (edited && parseStoredGlobalParamValue(edited.dataType, edited.defaultValue)) as unknown,
  }))
  // Subscribes to the form, so picking another type renders again and swaps the control of the
  // default.
  const dataType = usePageState(form, () => form.getFieldsValue().dataType)
  // Locks the variable type and the data type of a variable that is bound to a node; its name and
  // default can still be edited.
  const isBound = edited !== undefined && isNodeBound(edited)

  const isUnique = async (_rule: unknown, name: unknown) => {
    // The variable's own id is left out, so saving under an unchanged name passes.
    if (taskStore.state.globalParams.some(other => other.name === name && other.id !== edited?.id))
      throw new Error('变量名已存在')
  }
  const onValuesChange = (changed: FormValues) => {
    // Reacts to the data type alone; otherwise typing a name would wipe the default.
    if ('dataType' in changed) form.setFieldsValue({ defaultValue: FIRST_DEFAULTS[form.getFieldsValue().dataType] })
  }
  const submit = async () => {
    // The field at fault says what is wrong.
    const values = await form.validateFields().catch(() => undefined)
    // After a failed validation the dialog stays open and nothing is stored.
    if (!values) return
    const { name, varType } = values
    const defaultValue = serializeGlobalParamValue(dataType, values.defaultValue)
    // The value is set to the new default too, so the two are equal after each submit.
    const fields = { name, dataType, defaultValue, value: defaultValue, varType }
    // The earlier variable is spread first, so what the form doesn't show, such as a binding,
    // survives, while the form's fields override the rest.
    const param = {
      ...edited,
      id: edited?.id ?? crypto.randomUUID(),
      ...fields,
      inputConfig: inputConfigFor(fields, edited),
    }
    // Replacing in place keeps the variable's position. If its id has left the list by now, the
    // map matches nothing and doesn't bring it back.
    if (edited) taskStore.setGlobalParams(taskStore.state.globalParams.map(old => (old.id === param.id ? param : old)))
    else taskStore.addGlobalParam(param)
    onClose()
  }

  return (
    <Dialog
      open
      onOpenChange={onClose}
      title={edited ? '编辑变量' : '添加变量'}
      description="设置变量名称、数据类型与默认值。"
      dismissible={false}
      onSubmit={submit}
      footer={
        <>
          <Button onClick={onClose}>取消</Button>
          <Button type="submit" variant="primary">
            确定
          </Button>
        </>
      }
    >
      <TaskFlowForm form={form} onValuesChange={onValuesChange}>
        <TaskFlowField name="varType" label="变量类型" rules={[{ required: true, message: '请选择变量类型' }]}>
          <TaskFlowSelect disabled={isBound} options={[{ value: 'input', label: '输入变量' }]} />
        </TaskFlowField>
        <TaskFlowField
          name="name"
          label="变量名"
          tooltip={isBound ? undefined : '在步骤的文字、网址或代码里用 Field["变量名"] 引用它的值'}
          rules={[{ required: true, message: '请输入变量名' }, { validator: isUnique }]}
        >
          <Input autoFocus placeholder="请输入变量名" />
        </TaskFlowField>
        <TaskFlowField name="dataType" label="数据类型" rules={[{ required: true, message: '请选择数据类型' }]}>
          <TaskFlowSelect disabled={isBound} options={INPUT_DATA_TYPE_OPTIONS} />
        </TaskFlowField>
        <TaskFlowField name="defaultValue" label="默认值">
          {renderDefaultValueInput(dataType)}
        </TaskFlowField>
      </TaskFlowForm>
    </Dialog>
  )
}

/*
 * Draws the settings of one input variable, among them its control type, options and default. It
 * keeps no state: each change hands a whole new working copy to onChange. Control type and options
 * go through the variable rules, since other settings may have to follow them, as the default
 * follows the options. The remaining fields are simply replaced.
 */
import { Plus, Trash2 } from 'lucide-react'
import { parseStringArray } from '../../../../common/run-params'
import { appToast } from '../../../shell/feedback/toast'
import { ParamControl } from '../../../shell/forms/param-control'
import { Button, Checkbox, FormRow, IconButton, Input, Select, Textarea } from '../../../ui'
import { ControlGroup, TaskFlowTags } from '../../forms/kit/controls'
import { CHOICE_HINTS } from './preview'
import {
  controlOptionsFor,
  type EditedInput,
  hasOptions,
  type WorkingCopy,
  withControlType,
  withOptions,
} from './variable-rules'

/**
 * The variable's own name is read-only, as edits go to the copy and not to param. The options and
 * the default appear only for control types that use them: a password gets no field for a default.
 */
export function InputControlSettingsPanel({
  param,
  copy,
  onChange,
}: EditedInput & { onChange: (copy: WorkingCopy) => void }) {
  // Builds a new object and leaves the copy in the props unchanged.
  const change = (settings: Partial<WorkingCopy>) => onChange({ ...copy, ...settings })
  return (
    <>
      <FormRow label="变量名称">
        <Input readOnly value={param.name} className="bg-foreground-3 text-muted-foreground" />
      </FormRow>
      <FormRow label="显示名称">
        <Input
          placeholder="请输入显示名称"
          value={copy.displayName}
          onChange={({ target }) => change({ displayName: target.value })}
        />
      </FormRow>
      <FormRow label="描述">
        <Textarea
          placeholder="请输入描述"
          maxLength={300}
          value={copy.description}
          onChange={({ target }) => change({ description: target.value })}
        />
      </FormRow>
      <FormRow label="控件类型">
        <Select
          options={controlOptionsFor(param.dataType)}
          value={copy.controlType}
          onValueChange={controlType => onChange(withControlType(copy, controlType))}
        />
      </FormRow>
      {hasOptions(copy.controlType) && (
        <FormRow label="选项">
          <OptionsList options={copy.options ?? []} onChange={options => onChange(withOptions(copy, options))} />
        </FormRow>
      )}
      {copy.controlType !== 'password' && (
        <FormRow label="默认值">{renderDefaultValueEditor(copy, defaultValue => change({ defaultValue }))}</FormRow>
      )}
      <FormRow label="空白提示">
        <Input
          placeholder="请输入空白提示文字"
          value={copy.placeholder}
          onChange={({ target }) => change({ placeholder: target.value })}
        />
      </FormRow>
      <div className="grid grid-cols-2">
        <FormRow label="校验">
          <ControlGroup>
            <Checkbox checked={!copy.required} onCheckedChange={optional => change({ required: !optional })}>
              选填
            </Checkbox>
          </ControlGroup>
        </FormRow>
        <FormRow label="是否隐藏">
          <ControlGroup>
            <Checkbox checked={copy.hidden} onCheckedChange={hidden => change({ hidden })}>
              是
            </Checkbox>
          </ControlGroup>
        </FormRow>
      </div>
    </>
  )
}

/**
 * Text and not booleans, because a default is kept as text whatever the control.
 */
const TRUTH_VALUES = ['true', 'false']

/** The control of the run's form, but for what that can't say: no default at all, or items that are no option yet. */
function renderDefaultValueEditor(
  { controlType, options, defaultValue }: WorkingCopy,
  onChange: (text: string) => void,
) {
  // Without options a multi-select would have nothing to pick, so its items are typed as tags.
  // They are stored as a JSON array: x and y become ["x","y"].
  if (controlType === 'multi-select' && !options?.length)
    return <TaskFlowTags value={parseStringArray(defaultValue)} onChange={items => onChange(JSON.stringify(items))} />
  // From here on kind decides, not controlType, so a checkbox or switch is treated throughout as a
  // choice between two texts.
  const isTruthValue = controlType === 'checkbox' || controlType === 'switch'
  const kind = isTruthValue ? 'single-select' : controlType
  // TypeScript carries this check over to the lookup in CHOICE_HINTS, because kind and isPath are
  // both constants.
  const isPath = kind === 'file' || kind === 'folder'
  return (
    <ParamControl
      controlType={kind}
      options={isTruthValue ? TRUTH_VALUES : options}
      placeholder={isPath ? CHOICE_HINTS[kind] : hasOptions(kind) ? '请选择默认值' : '请输入默认值'}
      value={defaultValue}
      onChange={onChange}
    />
  )
}

/**
 * Works on the array from its props without changing it: renaming, removing and adding each pass a
 * new one to onChange. Options are told apart by their place, since their texts may be empty or
 * half typed.
 */
function OptionsList({ options, onChange, ...group }: { options: string[]; onChange: (options: string[]) => void }) {
  const rename = (place: number, text: string) => {
    // The option's own place is cut out first, so it is compared only with the others. With a and
    // b, renaming b to a is refused and b stays. Empty text always passes, because a new option
    // starts empty and a field has to be cleared before it is retyped, so several options may be
    // empty at once.
    if (text && options.toSpliced(place, 1).includes(text)) appToast.warning('选项名称不能重复')
    else onChange(options.with(place, text))
  }
  return (
    <ControlGroup {...group} className="flex min-w-0 flex-col gap-1.5">
      {options.map((option, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: an option is its text, which changes while it is typed.
        <div key={place} className="flex items-center gap-1">
          <Input
            aria-label={`选项 ${place + 1}`}
            placeholder={`选项 ${place + 1}`}
            value={option}
            onChange={({ target }) => rename(place, target.value)}
          />
          <IconButton label="删除选项" icon={<Trash2 />} onClick={() => onChange(options.toSpliced(place, 1))} />
        </div>
      ))}
      <Button className="border-dashed" icon={<Plus />} onClick={() => onChange([...options, ''])}>
        添加选项
      </Button>
    </ControlGroup>
  )
}

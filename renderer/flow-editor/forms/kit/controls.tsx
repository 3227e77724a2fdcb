import type { ComponentProps, ReactNode } from 'react'
import { CodeEditor, type CodeEditorProps } from '../../../shell/forms/code-editor'
import { MultiSelect, type MultiSelectProps } from '../../../shell/forms/multi-select'
import { Checkbox, Input, Select, type SelectProps } from '../../../ui'

// Controls as `TaskFlowField` binds them, by a value and `onChange`. The text boxes of the kit fit as they are.

export interface TaskFlowOption {
  value: string | number | boolean
  label: string
}

interface TaskFlowSelectProps extends Omit<SelectProps<string>, 'options' | 'value' | 'onValueChange'> {
  options: readonly TaskFlowOption[]
  value?: unknown
  onChange?: (value: TaskFlowOption['value']) => void
}

/** Values keep their types: 1 is not "1". */
export const TaskFlowSelect = ({ options, value, onChange, ...select }: TaskFlowSelectProps) => (
  <Select
    {...select}
    options={options.map(option => ({ label: option.label, value: JSON.stringify(option.value) }))}
    value={JSON.stringify(value)}
    onValueChange={chosen => onChange?.(JSON.parse(chosen))}
  />
)

interface TaskFlowTagsProps extends Omit<MultiSelectProps, 'options' | 'value' | 'onValueChange'> {
  value?: unknown
  onChange?: (items: string[]) => void
}

/** A list of texts that the user types one by one. */
export const TaskFlowTags = ({ value, onChange, ...field }: TaskFlowTagsProps) => (
  <MultiSelect
    {...field}
    creatable
    options={[]}
    placeholder="输入列表项后按回车确认"
    searchPlaceholder=""
    emptyText="输入列表项后按回车确认"
    value={Array.isArray(value) ? value.map(String) : []}
    onValueChange={items => onChange?.(items)}
  />
)

/** An emptied box reports null. `min` and `max` only bound its arrows. */
export const TaskFlowNumberInput = ({
  onChange,
  ...input
}: Omit<ComponentProps<'input'>, 'onChange'> & { onChange?: (value: number | null) => void }) => (
  <Input
    {...input}
    type="number"
    onChange={({ target }) => onChange?.(target.value === '' ? null : Number(target.value))}
  />
)

interface TaskFlowCheckboxProps {
  checked?: boolean
  onChange?: (checked: boolean) => void
  children: ReactNode
}

export const TaskFlowCheckbox = ({ checked = false, onChange, children }: TaskFlowCheckboxProps) => (
  <Checkbox checked={checked} onCheckedChange={on => onChange?.(on)}>
    {children}
  </Checkbox>
)

/** Ties a control that consists of several to the label of its row. */
export const ControlGroup = ({ 'aria-required': _notForGroups, ...group }: ComponentProps<'fieldset'>) => (
  <fieldset className="min-w-0" {...group} />
)

export const TaskFlowCode = ({ value, onChange, language, placeholder, ...group }: CodeEditorProps) => (
  // The editor's own button moves up into the line of the label.
  <ControlGroup {...group} className="-mt-7.5 min-w-0">
    <CodeEditor
      readOnly={false}
      value={String(value ?? '')}
      onChange={onChange}
      language={language}
      placeholder={placeholder}
    />
  </ControlGroup>
)

/*
 * Pairs each kind of control with a TaskFlowField, so that a panel states little more than a name
 * and its texts. No value or `onChange` is passed here, because TaskFlowField clones the control
 * and adds both. The rows therefore work only inside a TaskFlowForm, while ShownXPath and Notice
 * touch no form at all.
 */
import type { ReactNode } from 'react'
import type { CodeEditorProps } from '../../shell/forms/code-editor'
import { FormRow, Input, Textarea } from '../../ui'
import {
  TaskFlowCheckbox,
  TaskFlowCode,
  TaskFlowNumberInput,
  type TaskFlowOption,
  TaskFlowSelect,
} from './kit/controls'
import { TaskFlowField, type TaskFlowFieldProps } from './kit/task-flow-form'

// The rows of which the panels are made: a field with its control.

type Row = Pick<TaskFlowFieldProps, 'name' | 'label' | 'tooltip'>
type TextRow = Row & { placeholder?: string }

export const TextField = ({ placeholder, ...row }: TextRow) => (
  <TaskFlowField {...row}>
    <Input placeholder={placeholder} spellCheck={false} />
  </TaskFlowField>
)

export const LinesField = ({ placeholder, rows = 2, ...row }: TextRow & { rows?: number }) => (
  <TaskFlowField {...row}>
    <Textarea placeholder={placeholder} rows={rows} spellCheck={false} className="max-h-60" />
  </TaskFlowField>
)

/**
 * `min` is 0 unless the caller gives another, and without a `step` the arrows move by the
 * browser's own step of 1.
 */
export const NumberField = ({ placeholder, min = 0, step, ...row }: TextRow & { min?: number; step?: number }) => (
  <TaskFlowField {...row}>
    <TaskFlowNumberInput placeholder={placeholder} min={min} step={step} />
  </TaskFlowField>
)

export const SelectField = ({ options, ...row }: Row & { options: readonly TaskFlowOption[] }) => (
  <TaskFlowField {...row}>
    <TaskFlowSelect options={options} />
  </TaskFlowField>
)

/**
 * The label is held back from the row and drawn beside the box, so TaskFlowField takes its branch
 * without a FormRow. Bound as `checked`, a missing value shows as unticked.
 */
export const CheckField = ({ label, ...row }: Row) => (
  <TaskFlowField {...row} valuePropName="checked">
    <TaskFlowCheckbox>{label}</TaskFlowCheckbox>
  </TaskFlowField>
)

export const CodeField = ({
  language,
  placeholder,
  name,
  label,
  description,
}: Pick<TaskFlowFieldProps, 'name' | 'label' | 'description'> & Pick<CodeEditorProps, 'language' | 'placeholder'>) => (
  <TaskFlowField name={name} label={label} description={description}>
    <TaskFlowCode language={language} placeholder={placeholder} />
  </TaskFlowField>
)

/**
 * Shows a text that the caller works out. It has no name in the form, so nothing is stored for it.
 */
export const ShownXPath = ({ label, xpath }: { label: string; xpath: string }) => (
  <FormRow label={label}>
    <Textarea readOnly rows={2} value={xpath} className="max-h-40 bg-foreground-3 text-muted-foreground" />
  </FormRow>
)

/** A few lines of explanation, which can be copied. */
export const Notice = ({ children }: { children: ReactNode }) => (
  <p className="whitespace-pre-line rounded-md bg-info/6 px-3 py-2 text-muted-foreground text-xs">{children}</p>
)

/** Options whose values count from 0. */
export const numbered = (...labels: string[]): TaskFlowOption[] => labels.map((label, value) => ({ value, label }))

/**
 * 否 is stored as 0 and 是 as 1.
 */
export const NO_YES = numbered('否', '是')
/**
 * `toReversed` copies, so NO_YES keeps its order. Only the display order differs: 是 comes first
 * here and is still 1.
 */
export const YES_NO = NO_YES.toReversed()

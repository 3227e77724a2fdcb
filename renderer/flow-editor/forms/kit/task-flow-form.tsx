/*
 * Binds controls to a FormInstance through a context. TaskFlowForm provides the form and the
 * layout; a TaskFlowField reads its value by path, hands it to its one child together with an
 * `onChange`, and keeps its rules registered while it is mounted. A change goes through
 * `setFieldValue`, which updates the state that the fields read and then tells the form's owner. A
 * failed validation comes back through the same state, as the error of its field and as a move of
 * the focus.
 */
import { CircleHelp } from 'lucide-react'
import {
  cloneElement,
  createContext,
  type ReactElement,
  type ReactNode,
  useContext,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { isRecord } from '../../../../common/is-record'
import { usePageState } from '../../../shell/stores/page-store'
import { cn, FormRow, IconButton } from '../../../ui'
import { FormInstance, type FormValues, idOf, type NamePath, type Rule } from './form-instance'

type Layout = 'vertical' | 'horizontal'

const FormContext = createContext<{ form: FormInstance; layout: Layout } | undefined>(undefined)

function useFormContext() {
  const context = useContext(FormContext)
  if (!context) throw new Error('TaskFlowForm.Field must be rendered inside TaskFlowForm')
  return context
}

/** A form that lives as long as the component, and is filled before its first control is drawn. */
export const useTaskFlowForm = <Values extends FormValues>(initialValues: () => Values) =>
  useState(() => new FormInstance(initialValues()))[0]

/**
 * For parts that write to a field without being its control, as AllXPathsViewer does.
 */
export const useTaskFlowFormInstance = () => useFormContext().form

export interface TaskFlowFormProps {
  form: FormInstance
  layout?: Layout
  onValuesChange?: FormInstance['onValuesChange']
  className?: string
  children: ReactNode
}

/** No form element, so that one can lie in another; the dialog around it takes Enter. */
export function TaskFlowForm({ form, layout = 'vertical', onValuesChange, className, children }: TaskFlowFormProps) {
  const root = useRef<HTMLDivElement>(null)
  const failure = usePageState(form, state => state.failure)
  // Without a dependency list this runs after every render, so the form calls the newest handler.
  // The layout phase sets it before the user can change anything. A form holds one handler, so two
  // TaskFlowForms must not share a form.
  useLayoutEffect(() => {
    form.onValuesChange = onValuesChange
  })
  // The failure names its field but holds no element, so the control to focus is looked up by its
  // mark in the DOM.
  useEffect(() => {
    if (failure) root.current?.querySelector<HTMLElement>('[aria-invalid="true"]')?.focus()
  }, [failure])
  // The memo keeps one context value while form and layout stay the same, so a render of the owner
  // does not by itself make the readers of the context draw again.
  return (
    <FormContext value={useMemo(() => ({ form, layout }), [form, layout])}>
      <div ref={root} className={cn('flex min-w-0 flex-col gap-4', className)}>
        {children}
      </div>
    </FormContext>
  )
}

export interface TaskFlowFieldProps {
  name: NamePath
  /** A check box has its words beside it instead. */
  label?: string
  tooltip?: string
  description?: string
  rules?: readonly Rule[]
  /**
   * The prop through which the control takes its value, and also the property that is read from
   * the target of an event.
   */
  valuePropName?: 'value' | 'checked'
  /** One control. It is given the value and `onChange`. */
  children: ReactElement<Record<string, unknown>>
}

export function TaskFlowField({
  name,
  label,
  tooltip,
  description,
  rules = [],
  valuePropName = 'value',
  children,
}: TaskFlowFieldProps) {
  const { form, layout } = useFormContext()
  // The path as text: 'xpath' gives ["xpath"], and the list of emailConfig and host gives
  // ["emailConfig","host"]. Validation names the failed field in the same way, so the two can be
  // compared.
  const id = idOf(name)
  const value = usePageState(form, () => form.getFieldValue(name))
  const error = usePageState(form, ({ failure }) => (failure?.field === id ? failure.message : undefined))
  // The form asks for the rules through this ref, so new ones count without registering the field
  // again. The default `[]` alone is a new list at each render.
  const latestRules = useRef(rules)
  useEffect(() => {
    latestRules.current = rules
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: the id says the name, which may be a new list each time.
  useEffect(() => form.registerField(name, () => latestRules.current), [form, id])

  // A missing value becomes '' so that React treats a text box as controlled from its first draw.
  // `??` lets 0 and false through, where `||` would blank them.
  const control = cloneElement(children, {
    [valuePropName]: valuePropName === 'checked' ? Boolean(value) : (value ?? ''),
    // Controls report either a DOM event or the bare value. Input sends an event, from whose
    // target the value is read; TaskFlowNumberInput sends a number or null, which is stored as it
    // is.
    onChange(change: unknown) {
      const isEvent = isRecord(change) && isRecord(change.target)
      form.setFieldValue(name, isEvent ? Reflect.get(Object(change.target), valuePropName) : change)
    },
  })
  const explanation = tooltip && (
    <IconButton size="xs" className="-my-0.5" label="查看说明" tooltip={tooltip} icon={<CircleHelp />} />
  )
  // This branch has no FormRow and so no place for a description; only the tooltip's button stands
  // beside the control.
  if (!label) {
    return (
      <div className="flex items-center justify-between gap-2">
        {control}
        {explanation}
      </div>
    )
  }
  return (
    <FormRow
      label={label}
      layout={layout === 'horizontal' ? 'columns' : 'above'}
      required={rules.some(rule => rule.required)}
      action={explanation}
      help={description}
      error={error}
    >
      {control}
    </FormRow>
  )
}

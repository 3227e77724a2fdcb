/*
 * Draws the parameter form of an agent from its list of schema fields. The fields are split by
 * whether they are required; each row then opens its own react-hook-form controller, and the
 * field's control kind picks the input that is drawn. Values live in the form alone: an input
 * shows the bound value and hands each change back through the binding's onChange, in the type the
 * schema wants rather than as display text.
 */
import { type Control, type ControllerRenderProps, useController } from 'react-hook-form'
import { Disclosure, FormRow, Input, Select, Switch, Textarea } from '../../ui'
import { getFieldPlaceholder, shouldUseLargeTextarea } from './field-labels'
import type { AgentInput, SchemaField } from './schema-fields'

/** The parameters of an agent: the required ones, and the others folded away. */
export function JsonSchemaParamsForm({ fields, control }: { fields: SchemaField[]; control: Control<AgentInput> }) {
  if (fields.length === 0) return <p className="text-muted-foreground">该智能体没有需要配置的参数。</p>
  // Filtering keeps the order of the schema within each of the two groups.
  const rows = (required: boolean) =>
    fields
      .filter(field => field.required === required)
      .map(field => <ParamRow key={field.name} field={field} control={control} />)
  // Built ahead of the markup because its length decides whether the fold appears at all, and is
  // the number in its title.
  const optional = rows(false)
  return (
    <>
      {rows(true)}
      {optional.length > 0 && <Disclosure title={`可选参数（${optional.length}）`}>{optional}</Disclosure>}
    </>
  )
}

function ParamRow({ field, control }: { field: SchemaField; control: Control<AgentInput> }) {
  // The form finds the value by field.name, while the row's id and the choice of textarea height
  // go by field.key.
  const { field: binding, fieldState } = useController({ name: field.name, control })
  return (
    <FormRow
      id={`agent-param-${encodeURIComponent(field.key)}`}
      label={field.label}
      required={field.required}
      error={fieldState.error?.message}
      layout={field.control === 'switch' ? 'beside' : 'above'}
    >
      {drawControl(field, binding)}
    </FormRow>
  )
}

/**
 * null reads as an empty input, an object as its JSON: 5 gives "5", {a: 1} gives {"a":1}.
 */
const textOf = (value: unknown): string =>
  value === null ? '' : typeof value === 'object' ? JSON.stringify(value) : String(value)

function drawControl(
  { key, label, control, schema }: SchemaField,
  { ref, value, onChange }: ControllerRenderProps<AgentInput>,
) {
  const hinted = { ref, placeholder: getFieldPlaceholder(label, schema) }
  switch (control) {
    case 'choice': {
      // By their places: two choices may read alike, and a number has to stay one.
      const choices = schema.enum ?? []
      // With the choices [10, 20], picking the second reports "1", and choices[1] hands the number
      // 20 to the form, not the text "20".
      const options = choices.map((choice, place) => ({ value: String(place), label: textOf(choice) }))
      // null is kept out of the search, since its text is empty and would select a choice whose
      // label is empty too.
      const chosen = value === null ? undefined : options.find(option => option.label === textOf(value))
      return (
        <Select
          {...hinted}
          options={options}
          value={chosen?.value}
          onValueChange={place => onChange(choices[Number(place)])}
        />
      )
    }
    // Uncontrolled, so a half-typed number isn't overwritten while the user types; a value the
    // form sets later doesn't show until the input is mounted anew. A cleared input stores null,
    // because valueAsNumber would be NaN.
    case 'number':
      return (
        <Input
          {...hinted}
          type="number"
          step="any"
          defaultValue={textOf(value)}
          onChange={({ target }) => onChange(target.value === '' ? null : target.valueAsNumber)}
        />
      )
    case 'switch':
      return <Switch ref={ref} checked={Boolean(value)} onCheckedChange={onChange} />
    case 'text':
      return (
        <Textarea
          {...hinted}
          rows={shouldUseLargeTextarea(key, label) ? 4 : 2}
          value={textOf(value)}
          onChange={({ target }) => onChange(target.value)}
          className="max-h-60"
        />
      )
  }
}

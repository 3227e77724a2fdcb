import { z } from 'zod'
import type { RunnableAgentSchema } from '../../../common/partners/runnable-agent'
import { getFieldLabel } from './field-labels'

export interface SchemaField {
  key: string
  /** Its name in the form. The key won't do: the form would make a nested value of "a.b". */
  name: string
  label: string
  control: 'choice' | 'number' | 'switch' | 'text'
  required: boolean
  schema: RunnableAgentSchema
}

export type AgentInput = Record<string, unknown>

/** One field for each parameter at the top of an agent's input. */
export function getSchemaFields({ type, properties, required }: RunnableAgentSchema): SchemaField[] {
  return Object.entries((type === 'object' && properties) || {}).map(([key, schema], index) => ({
    key,
    name: `field${index}`,
    label: getFieldLabel(key, schema),
    control: controlOf(schema),
    required: required?.includes(key) ?? false,
    schema,
  }))
}

function controlOf({ type, enum: choices }: RunnableAgentSchema): SchemaField['control'] {
  if (Array.isArray(choices)) return 'choice'
  if (type === 'number' || type === 'integer') return 'number'
  return type === 'boolean' ? 'switch' : 'text'
}

/** In the form, null stands for no value. A switch that has to be answered and is left off says no. */
export const toFormValues = (fields: readonly SchemaField[], initial: AgentInput = {}): AgentInput =>
  Object.fromEntries(
    fields.map(({ key, name, schema, control, required }) => [
      name,
      (Object.hasOwn(initial, key) ? initial[key] : schema.default) ??
        (control === 'switch' && required ? false : null),
    ]),
  )

export function toAgentInput(fields: readonly SchemaField[], values: AgentInput, initial: AgentInput = {}): AgentInput {
  const entered = { ...initial, ...Object.fromEntries(fields.map(({ key, name }) => [key, values[name]])) }
  return Object.fromEntries(Object.entries(entered).filter(([, value]) => value !== null))
}

export const buildFormSchema = (fields: readonly SchemaField[]) =>
  z.record(z.string(), z.unknown()).superRefine((values, context) => {
    for (const { name, label, required, control } of fields) {
      if (required && control !== 'switch' && (values[name] === null || values[name] === '')) {
        context.addIssue({ code: 'custom', path: [name], message: `请填写${label}` })
      }
    }
  })

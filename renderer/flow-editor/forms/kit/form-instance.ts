import { isRecord } from '../../../../common/is-record'
import { failureText } from '../../../shell/feedback/error-text'
import { PageStore } from '../../../shell/stores/page-store'

export type FormValues = Record<string, unknown>
/** A key, or the keys that lead into nested records. */
export type NamePath = string | readonly string[]

export interface Rule {
  required?: boolean
  message?: string
  /** Fails the rule by rejecting. */
  validator?: (rule: Rule, value: unknown) => Promise<void>
}

export const keysOf = (name: NamePath) => (typeof name === 'string' ? [name] : name)
export const idOf = (name: NamePath) => JSON.stringify(keysOf(name))

function setAtPath(values: unknown, [key, ...deeper]: readonly string[], value: unknown): FormValues {
  const record = isRecord(values) ? values : {}
  if (key === undefined) return record
  return { ...record, [key]: deeper.length > 0 ? setAtPath(record[key], deeper, value) : value }
}

export interface FormState {
  values: FormValues
  /** The rule that failed at the last validation, until its field changes. */
  failure?: { field: string; message: string }
}

/**
 * The values of one form, and the rules of the fields that it shows. It writes to no store. react-hook-form is made for
 * values that are checked and sent; here each change goes into the flow at once, and the flow's own changes come back.
 */
export class FormInstance<Values extends FormValues = FormValues> extends PageStore<FormState> {
  /** Hears of changes by the user: the changed path alone, and all values. */
  onValuesChange?: (changed: FormValues, values: FormValues) => void
  private readonly fields = new Set<{ name: NamePath; rules: () => readonly Rule[] }>()

  constructor(initialValues: Values) {
    super({ values: structuredClone(initialValues) })
  }

  getFieldsValue(): Values {
    // Each field holds what its control reports, and the form's owner has chosen both.
    return this.state.values as Values
  }

  getFieldValue(name: NamePath): unknown {
    return keysOf(name).reduce<unknown>((value, key) => (isRecord(value) ? value[key] : undefined), this.state.values)
  }

  setFieldValue(name: NamePath, value: unknown, notify = true) {
    const values = setAtPath(this.state.values, keysOf(name), value)
    this.set(next => {
      next.values = values
      if (next.failure?.field === idOf(name)) next.failure = undefined
    })
    if (notify) this.onValuesChange?.(setAtPath({}, keysOf(name), value), values)
  }

  /** Replaces the given keys whole. Nobody is told, or filling a form would count as editing. */
  setFieldsValue(values: Partial<Values>) {
    this.set(next => Object.assign(next.values, structuredClone(values)))
  }

  /** Answers what takes the field out again. */
  registerField(name: NamePath, rules: () => readonly Rule[]) {
    const field = { name, rules }
    this.fields.add(field)
    return () => void this.fields.delete(field)
  }

  /** Rejects with the first failure, which its field then shows. */
  async validateFields(): Promise<Values> {
    for (const { name, rules } of this.fields) {
      const value = this.getFieldValue(name)
      try {
        for (const rule of rules()) {
          if (rule.required && (value == null || value === '')) throw new Error(rule.message ?? '此字段为必填项')
          await rule.validator?.(rule, value)
        }
      } catch (reason) {
        this.set(next => {
          next.failure = { field: idOf(name), message: failureText(reason, '此字段有误') }
        })
        throw reason
      }
    }
    return this.getFieldsValue()
  }
}

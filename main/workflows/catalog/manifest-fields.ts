import { isRecord } from '../../../common/is-record'
import { textOrNull } from '../../store/stored-values'

// A manifest is written by a stranger, and is listed even when it is invalid. These readers take any value.

export const fieldsOf = (value: unknown): Record<string, unknown> => (isRecord(value) ? value : {})

export const itemsOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

export const isFilledText = (value: unknown): value is string => textOrNull(value) !== null

/** As they are written, without the blank ones. */
export const textsOf = (value: unknown): string[] => itemsOf(value).filter(isFilledText)

export const namesOf = (value: unknown): string[] => textsOf(itemsOf(value).map(item => fieldsOf(item).name))

export function inputNamesOf(manifest: unknown): string[] {
  const { required, optional } = fieldsOf(fieldsOf(manifest).inputContract)
  return [...namesOf(required), ...namesOf(optional)]
}

export const outputsOf = (manifest: unknown): unknown[] => itemsOf(fieldsOf(fieldsOf(manifest).resultContract).outputs)

export const mappingsOf = (manifest: unknown): unknown[] =>
  itemsOf(fieldsOf(fieldsOf(manifest).orchestration).param_mapping)

/** With both spellings of its members, trimmed. */
export function readMapping(value: unknown) {
  const mapping = fieldsOf(value)
  return {
    fromApp: textOrNull(mapping.from_app ?? mapping.fromAppCode),
    from: textOrNull(mapping.from),
    downstreamParam: textOrNull(mapping.downstream_param ?? mapping.downstreamParam),
    mode: typeof mapping.mode === 'string' ? mapping.mode : null,
  }
}

/** Only a valid manifest has a batch contract. */
export function readBatch(manifest: unknown, isValid: boolean) {
  const { supported, itemsParam, maxItems, itemSchema } = fieldsOf(fieldsOf(manifest).batch)
  const isSupported = isValid && supported === true && isFilledText(itemsParam)
  return {
    supported: isSupported,
    itemsParam: isSupported ? itemsParam : null,
    maxItems: typeof maxItems === 'number' && Number.isFinite(maxItems) ? maxItems : null,
    itemSchema: typeof itemSchema === 'object' && itemSchema !== null ? itemSchema : undefined,
  }
}

import { STORED_SECRET_PLACEHOLDER } from '../../common/partners/stored-secret'

/**
 * What a service is sent for the value of a `SecretField`. The two read an empty text in opposite ways: the field
 * keeps what is stored, the services remove it.
 */
export function secretToSend(field: string | null, isStored: boolean): string {
  if (field === null) return ''
  return field.trim() || (isStored ? STORED_SECRET_PLACEHOLDER : '')
}

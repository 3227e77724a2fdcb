import { isRecord } from '../../../common/is-record'
import { openPassword, openPasswordValues, sealPasswordValues } from '../../apps/schemas/password-values'
import { sealText } from '../../config/credentials/sealed-text'

/** An app task's parameters as they may be stored. Plain values by name don't say which is a password: all are sealed. */
export const sealAppParams = (paramsJson: string): string =>
  mapPlainTexts(paramsJson, sealText) ?? sealPasswordValues(paramsJson)

export const openAppParams = (paramsJson: string): string =>
  mapPlainTexts(paramsJson, openPassword) ?? openPasswordValues(paramsJson)

/** Nothing for parameters that aren't plain values by name. */
function mapPlainTexts(paramsJson: string, change: (text: string) => string): string | undefined {
  const params: unknown = JSON.parse(paramsJson)
  if (!isRecord(params) || Array.isArray(params.globalParams)) return undefined
  return JSON.stringify(params, (_name, value) => (value && typeof value === 'string' ? change(value) : value))
}

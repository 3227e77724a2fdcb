import { isRecord } from '../../../common/is-record'
import { isSealedText, openText, sealText } from '../../config/credentials/sealed-text'

type Params = Record<string, unknown>

const recordsOf = (list: unknown): Params[] => (Array.isArray(list) ? list.filter(isRecord) : [])

export const variablesOf = (params: Params): Params[] => recordsOf(params.globalParams)

/** Older run parameters keep the settings of their variables in a list of its own. */
export const isPassword = ({ id, inputConfig }: Params, { appInputConfigs }: Params): boolean =>
  [inputConfig, ...recordsOf(appInputConfigs).filter(({ varId }) => varId === id)].some(
    config => isRecord(config) && config.controlType === 'password',
  )

/** Run parameters as they may be stored. */
export const sealPasswordValues = (paramsJson: string): string =>
  mapPasswordValues(paramsJson, secret => (isSealedText(secret) ? secret : sealText(secret)))

export const openPasswordValues = (paramsJson: string): string => mapPasswordValues(paramsJson, openPassword)

/** A password that was sealed on another machine reads as empty. */
export function openPassword(sealed: string): string {
  try {
    return openText(sealed)
  } catch {
    return ''
  }
}

/**
 * Changes the passwords in the JSON text of structured run parameters: what the variables of the control type
 * "password" hold, be it as value, default or example. A text without any comes back as it is.
 */
export function mapPasswordValues(paramsJson: string, change: (secret: string, name: string) => string): string {
  const params: unknown = JSON.parse(paramsJson)
  if (!isRecord(params)) return paramsJson
  const passwords = variablesOf(params).filter(variable => isPassword(variable, params))
  for (const variable of passwords) {
    const places = [
      [variable, 'value'],
      [variable, 'defaultValue'],
      [variable.binding, 'exampleValue'],
    ] as const
    for (const [holder, key] of places) {
      if (!isRecord(holder)) continue
      const secret = String(holder[key] ?? '')
      if (secret) holder[key] = change(secret, String(variable.name))
    }
  }
  return passwords.length > 0 ? JSON.stringify(params) : paramsJson
}

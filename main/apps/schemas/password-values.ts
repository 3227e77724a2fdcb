import { isRecord } from '../../../common/is-record'
import { isSealedText, openText, sealText } from '../../config/credentials/sealed-text'

/** Run parameters as they may be stored. */
export const sealPasswordValues = (paramsJson: string): string =>
  mapPasswordValues(paramsJson, secret => (isSealedText(secret) ? secret : sealText(secret)))

/** A password that was sealed on another machine reads as empty. */
export const openPasswordValues = (paramsJson: string): string =>
  mapPasswordValues(paramsJson, sealed => {
    try {
      return openText(sealed)
    } catch {
      return ''
    }
  })

/**
 * Changes the passwords in the JSON text of structured run parameters: what the variables of the control type
 * "password" hold, be it as value, default or example. A text without any comes back as it is.
 */
export function mapPasswordValues(paramsJson: string, change: (secret: string, name: string) => string): string {
  const params: unknown = JSON.parse(paramsJson)
  const variables = isRecord(params) && Array.isArray(params.globalParams) ? params.globalParams.filter(isRecord) : []
  const passwords = variables.filter(
    ({ inputConfig }) => isRecord(inputConfig) && inputConfig.controlType === 'password',
  )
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

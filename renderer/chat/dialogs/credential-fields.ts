import type { LoadedSource } from '../../../common/sources/source-types'

/** One thing that the user types to open a source. */
export interface CredentialField {
  name: string
  label: string
  isSecret: boolean
}

const USER_NAME: CredentialField = { name: 'username', label: '用户名', isSecret: false }
const PASSWORD: CredentialField = { name: 'password', label: '密码', isSecret: true }
const KEY: CredentialField = { name: 'key', label: '访问令牌或密钥', isSecret: true }

/** A source may want several values at once: a name with its password, or one value for each of its headers. */
export function getCredentialFields({ config }: Pick<LoadedSource, 'config'>): CredentialField[] {
  if (config.api?.authType === 'basic') return [USER_NAME, PASSWORD]
  const headers = config.api?.headerNames ?? config.mcp?.headerNames ?? []
  return headers.length > 0 ? headers.map(name => ({ name, label: name, isSecret: true })) : [KEY]
}

export type CredentialValues = Readonly<Record<string, string>>

/** A password may consist of blanks, everything else may not. */
export const isCredentialComplete = (fields: readonly CredentialField[], values: CredentialValues): boolean =>
  fields.every(field => (field === PASSWORD ? values[field.name] : values[field.name]?.trim()))

/** The text that is stored: the single value as typed, or all of them as JSON. */
export const buildCredentialText = (fields: readonly CredentialField[], values: CredentialValues): string =>
  fields[0] === KEY
    ? (values[KEY.name] ?? '')
    : JSON.stringify(Object.fromEntries(fields.map(({ name }) => [name, values[name] ?? ''])))

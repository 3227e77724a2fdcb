import { rememberedPassword } from '../../../common/ipc/channels/auth'
import { call } from '../../shell/bridge/call'

const STORAGE_KEY = 'login'

export interface RememberedLogin {
  /** The account as it was last typed: a phone number or an e-mail address. */
  email: string
  remember: boolean
  /** Only in records of older versions, which kept it in clear. */
  password?: string
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : undefined)

export function parseRememberedLogin(record: string | null): RememberedLogin | undefined {
  let value: unknown
  try {
    value = JSON.parse(record ?? '')
  } catch {
    return undefined
  }
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return undefined
  const { email, remember, password } = value as Record<string, unknown>
  return { email: textOf(email) ?? '', remember: remember === true, password: textOf(password) }
}

export const readRememberedLogin = () => parseRememberedLogin(localStorage.getItem(STORAGE_KEY))

const writeRecord = ({ email, remember }: RememberedLogin) =>
  localStorage.setItem(STORAGE_KEY, JSON.stringify({ email, remember }))

/** The password that the form begins with. One that an older version left in clear moves to where it is sealed. */
export async function readRememberedPassword(login: RememberedLogin | undefined): Promise<string> {
  try {
    if (!login?.password) return (await call(rememberedPassword.read)) ?? ''
    await call(rememberedPassword.write, login.password)
    writeRecord(login)
  } catch (error) {
    console.error('Read remembered password error:', error)
  }
  return login?.password ?? ''
}

/** Without a password, one that was kept is forgotten. */
export async function rememberLogin(login: Pick<RememberedLogin, 'email' | 'remember'>, password?: string) {
  writeRecord(login)
  try {
    if (password) await call(rememberedPassword.write, password)
    else await call(rememberedPassword.remove)
  } catch (error) {
    console.error('Remember password error:', error)
  }
}

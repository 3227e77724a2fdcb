import {
  type CodeLogin,
  type CodeRequest,
  currentUser,
  login,
  type PasswordLogin,
  type Registration,
  register,
  sendCode,
} from '../../../common/cloud/account'
import { ask } from './http'
import { AESEncryptPwd } from './password-cipher'

/** Signs in with an e-mail address or a phone number, and the password in clear: it leaves the page enciphered. */
export const loginService = async (account: Pick<PasswordLogin, 'email' | 'phone' | 'password'>) =>
  ask(
    login,
    { ...account, loginType: 2, type: 1, source: 'actuator', password: await AESEncryptPwd(account.password) },
    { efficient: true },
  )

export const phoneLoginService = ({ phone, messageCode }: Pick<CodeLogin, 'phone' | 'messageCode'>) =>
  ask(login, { loginType: 1, type: 1, phone, messageCode }, { efficient: true })

export const registerService = async (account: Omit<Registration, 'loginType' | 'type'>) =>
  ask(
    register,
    { ...account, loginType: 2, type: 2, password: await AESEncryptPwd(account.password) },
    { efficient: true },
  )

/** Sends a code: to a phone for signing in, to an e-mail address for registering it. */
export const getMessageCode = (receiver: CodeRequest) => ask(sendCode, receiver)

export const getCurrentUserInfo = () => ask(currentUser, {})

import type { AuthProfile } from '../apps/account'
import { get, type NoRequest, post } from './endpoint'

/** Signing in with e-mail address or phone number and a password, enciphered with the installation's account key. */
export interface PasswordLogin {
  loginType: 2
  type: 1
  source: 'actuator'
  email?: string
  phone?: string
  password: string
}

/** Signing in with a code that was sent to the phone. The first time makes the account. */
export interface CodeLogin {
  loginType: 1
  type: 1
  phone: string
  messageCode: string
}

export interface Registration {
  loginType: 2
  type: 2
  username: string
  email: string
  messageCode: string
  /** Enciphered like that of a sign-in. */
  password: string
}

/** A code for signing in by phone, or for registering an e-mail address. */
export type CodeRequest = { type: 1; phone: string } | { type: 2; email: string }

/** The language models that come with the signed-in account. */
export interface LlmBootstrap {
  gatewayBaseUrl: string
  virtualKey: string
  modelOffers: { code: string }[]
  bootstrapRevision: string
  /** "PROVISIONED" once the account may use them. */
  state: string
}

export const login = post<PasswordLogin | CodeLogin, AuthProfile>('/user/login')
export const register = post<Registration, null>('/user/register')
/** The note says where the code appears when no message brings it. */
export const sendCode = post<CodeRequest, { note: string } | null>('/user/message')
export const currentUser = get<NoRequest, AuthProfile>('/user/info')
export const llmBootstrap = get<NoRequest, LlmBootstrap>('/llm/bootstrap')

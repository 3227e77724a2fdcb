import { sha256 } from '../../../platform/sha256'
import { installOnce } from '../../store/install-once'

/** Whoever is signed in to the product. Their login also opens the maker's own connectors. */
export interface ProductAccount {
  accountId: string
  loginToken: string
}

/** No credential is ever issued under this scope. */
export const SIGNED_OUT_PRODUCT_ACCOUNT_SCOPE = '__signed_out_product_account__'

const NO_ACCOUNT_ID = '产品账号身份不可用，无法连接官方连接器'

const provider = installOnce<() => ProductAccount | null | undefined>('产品登录状态不可用，无法连接官方连接器')

export const configureProductAccountProvider = provider.install

/** Takes the place of a workspace id, so that one token serves the account in all its workspaces. */
export function createProductAccountCredentialScope(accountId: string): string {
  const id = accountId.trim()
  if (!id) throw new Error(NO_ACCOUNT_ID)
  return `product-account-${sha256(id).slice(0, 32)}`
}

export function getCurrentProductAccountCredentialScope(): string {
  const account = provider.peek()?.()
  if (!account?.accountId.trim() || !account.loginToken.trim()) return SIGNED_OUT_PRODUCT_ACCOUNT_SCOPE
  return createProductAccountCredentialScope(account.accountId)
}

/** Fails with a text that tells the user what to do while nobody is signed in. */
export function requireProductAccount(): ProductAccount & { credentialScope: string } {
  const account = provider.reach()()
  const loginToken = account?.loginToken.trim()
  if (!account || !loginToken) throw new Error('请先登录产品账号，再连接该连接器')
  const credentialScope = createProductAccountCredentialScope(account.accountId)
  return { accountId: account.accountId.trim(), loginToken, credentialScope }
}

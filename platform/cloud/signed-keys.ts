import { createHmac, timingSafeEqual } from 'node:crypto'
import type { Accounts } from './records/accounts'

/**
 * Keys for the cloud's other services. They carry the account and an expiry, so that nothing has to be stored.
 * Each ends with its account's last valid login, and a later login doesn't bring it back.
 */
export class SignedKeys {
  constructor(
    private readonly signingKey: string,
    private readonly accounts: Pick<Accounts, 'loginPeriod'>,
  ) {}

  /** `expiry` in milliseconds since 1970; 0 for a key that lasts as long as the logins. */
  issue(purpose: 'model' | 'data', accountId: number, expiry = 0): string {
    const content = `${purpose}-${accountId}-${expiry}`
    return `${content}-${this.signatureOf(content, this.accounts.loginPeriod(accountId))}`
  }

  /** The account, or nothing for a key that is foreign, changed or expired. */
  accountOf(purpose: 'model' | 'data', authorization = ''): number | undefined {
    const key = authorization.replace(/^Bearer\s+/i, '')
    const [, content = '', accountId, expiry, signature = ''] = /^(\w+-(\d+)-(\d+))-([0-9a-f]{64})$/.exec(key) ?? []
    if (!content.startsWith(`${purpose}-`)) return undefined
    const period = this.accounts.loginPeriod(Number(accountId))
    if (period === undefined) return undefined
    if (!timingSafeEqual(Buffer.from(signature), Buffer.from(this.signatureOf(content, period)))) return undefined
    return Number(expiry) === 0 || Number(expiry) > Date.now() ? Number(accountId) : undefined
  }

  private signatureOf(content: string, loginPeriod: number | undefined): string {
    return createHmac('sha256', this.signingKey).update(`${content}-${loginPeriod}`).digest('hex')
  }
}

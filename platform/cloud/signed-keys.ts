import { createHmac, timingSafeEqual } from 'node:crypto'

/** Keys for the cloud's other services. They carry the account and an expiry, so that nothing has to be stored. */
export class SignedKeys {
  constructor(private readonly signingKey: string) {}

  /** `expiry` in milliseconds since 1970; 0 for a key that lasts. */
  issue(purpose: 'model' | 'data', accountId: number, expiry = 0): string {
    const content = `${purpose}-${accountId}-${expiry}`
    return `${content}-${this.signatureOf(content)}`
  }

  /** The account, or nothing for a key that is foreign, changed or expired. */
  accountOf(purpose: 'model' | 'data', authorization = ''): number | undefined {
    const key = authorization.replace(/^Bearer\s+/i, '')
    const [, content = '', accountId, expiry, signature = ''] = /^(\w+-(\d+)-(\d+))-([0-9a-f]{64})$/.exec(key) ?? []
    if (!content.startsWith(`${purpose}-`)) return undefined
    if (!timingSafeEqual(Buffer.from(signature), Buffer.from(this.signatureOf(content)))) return undefined
    return Number(expiry) === 0 || Number(expiry) > Date.now() ? Number(accountId) : undefined
  }

  private signatureOf(content: string): string {
    return createHmac('sha256', this.signingKey).update(content).digest('hex')
  }
}

import { randomBytes, scrypt, timingSafeEqual } from 'node:crypto'
import { promisify } from 'node:util'
import type { AuthProfile } from '../../../common/apps/account'
import { sha256 } from '../../sha256'
import type { Store } from '../store'

export interface Account {
  id: number
  phone: string | null
  email: string | null
  nickname: string
  clientId: string
}

interface AccountRow extends Account {
  password: string | null
}

const LOGIN_LIFETIME_MS = 30 * 24 * 60 * 60_000
const COLUMNS = 'id, phone, email, nickname, password, client_id AS clientId'

const derive = promisify<string, string, number, Buffer>(scrypt)
const hashOf = (token: string): string => sha256(token)

/** Accounts and their logins. Of passwords and tokens only hashes are kept. */
export class Accounts {
  constructor(private readonly store: Store) {}

  find(by: 'id' | 'phone' | 'email', value: string | number): Account | undefined {
    return this.row(by, value)
  }

  create(account: { phone?: string; email?: string; nickname: string; password?: string }): Account {
    const { phone = null, email = null, nickname, password = null } = account
    const sql =
      'INSERT INTO accounts (phone, email, nickname, password, client_id, created_at) VALUES (?, ?, ?, ?, ?, ?)'
    const clientId = randomBytes(12).toString('hex')
    const { lastInsertRowid } = this.store.prepare(sql).run(phone, email, nickname, password, clientId, Date.now())
    return { id: Number(lastInsertRowid), phone, email, nickname, clientId }
  }

  async hashPassword(password: string, salt = randomBytes(16).toString('hex')): Promise<string> {
    return `${salt}:${(await derive(password, salt, 32)).toString('hex')}`
  }

  /** The account of this address when the password is its own. */
  async findByPassword(by: 'phone' | 'email', value: string, password: string): Promise<Account | undefined> {
    const row = this.row(by, value)
    const [salt = ''] = row?.password?.split(':') ?? []
    // An unknown address takes as long as a wrong password.
    const given = Buffer.from(await this.hashPassword(password, salt))
    const known = Buffer.from(row?.password ?? '')
    return known.length === given.length && timingSafeEqual(known, given) ? row : undefined
  }

  /** Starts a login and answers its token. */
  signIn({ id }: Account): string {
    const token = randomBytes(32).toString('base64url')
    const expiry = Date.now() + LOGIN_LIFETIME_MS
    if (this.loginPeriod(id) === undefined) {
      this.store.prepare('UPDATE accounts SET login_period = login_period + 1 WHERE id = ?').run(id)
    }
    this.store.prepare('DELETE FROM logins WHERE expires_at < ?').run(Date.now())
    this.store.prepare('INSERT INTO logins VALUES (?, ?, ?)').run(hashOf(token), id, expiry)
    return token
  }

  /** Whose token it is. A login lasts as long as it is used at least once a month. */
  findByToken(token: string): Account | undefined {
    const hash = hashOf(token)
    const now = Date.now()
    const login = this.store
      .prepare<unknown[], { accountId: number; expiresAt: number }>(
        'SELECT account_id AS accountId, expires_at AS expiresAt FROM logins WHERE token_hash = ? AND expires_at > ?',
      )
      .get(hash, now)
    if (!login) return undefined
    const expiry = now + LOGIN_LIFETIME_MS
    if (expiry - login.expiresAt > LOGIN_LIFETIME_MS / 30) {
      this.store.prepare('UPDATE logins SET expires_at = ? WHERE token_hash = ?').run(expiry, hash)
    }
    return this.row('id', login.accountId)
  }

  /** Numbers the times in which the account was signed in without a gap. Nothing while it has no valid login. */
  loginPeriod(accountId: number): number | undefined {
    const sql = `SELECT login_period AS period FROM accounts
      WHERE id = ? AND EXISTS (SELECT 1 FROM logins WHERE account_id = accounts.id AND expires_at > ?)`
    return this.store.prepare<unknown[], { period: number }>(sql).get(accountId, Date.now())?.period
  }

  expireLogins(): void {
    this.store.prepare('UPDATE logins SET expires_at = 0').run()
  }

  private row(by: 'id' | 'phone' | 'email', value: string | number): AccountRow | undefined {
    return this.store.prepare<unknown[], AccountRow>(`SELECT ${COLUMNS} FROM accounts WHERE ${by} = ?`).get(value)
  }
}

/** People see `email` as the name of their account, so the phone number stands in for one that is missing. */
export const profileOf = ({ id, nickname, phone, email, clientId }: Account, token?: string): AuthProfile => ({
  id,
  nickname,
  avatar: '',
  email: email ?? phone ?? '',
  ...(token && { token, clientId }),
  canPublishDhTemplate: 1,
})

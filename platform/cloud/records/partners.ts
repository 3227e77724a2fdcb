/*
 * Stores an account's partners, one database row each, and turns the rows into what the client
 * shows. `addWorkspace` makes the row with both codes but no instance, and `createInstance` later
 * fills in the instance on that same row. `get` and `createInstance` find a partner by its
 * workspace code, `update` and `delete` by its own code, so the two codes must not be mixed up.
 */
import { randomBytes } from 'node:crypto'
import type {
  DigitalHumanInstancePayload,
  NewWorkspace,
  PartnerChanges,
  PartnerRow,
} from '../../../common/cloud/partners'
import { Refusal } from '../refusal'
import type { Store } from '../store'
import type { Account } from './accounts'

type Instance = Pick<PartnerRow, 'templateId' | 'templateVersion' | 'source' | 'roleSnapshot' | 'capabilitySummary'>

/**
 * A row under the names that `COLUMNS` gives it. `instance` is JSON text, or null until
 * `createInstance` has run.
 */
interface StoredPartner {
  wkpCode: string
  code: string
  name: string
  icon: string
  remark: string
  ownerDir: string
  instance: string | null
  createdAt: number
  updatedAt: number
}

const COLUMNS = `wkp_code AS wkpCode, code, name, icon, remark, owner_dir AS ownerDir, instance,
  created_at AS createdAt, updated_at AS updatedAt`

/**
 * Gives a partner without an instance the same fields as the others.
 */
const NO_INSTANCE: Instance = {
  templateId: null,
  templateVersion: null,
  source: 0,
  roleSnapshot: null,
  capabilitySummary: null,
}

/**
 * For `wkp` it gives `wkp_` and 16 hex digits, from 8 random bytes.
 */
const newCode = (prefix: string): string => `${prefix}_${randomBytes(8).toString('hex')}`

/**
 * A workspace and its instance are one record with both codes from the start. So a partner whose making broke off
 * in between is listed, changed and deleted like any other.
 */
export class Partners {
  constructor(private readonly store: Store) {}

  /** The newest first. */
  list(account: Account, search = ''): PartnerRow[] {
    // `instr` takes % and _ literally, where LIKE would see wildcards. The rowid settles the order
    // of partners made in the same millisecond.
    const sql = `SELECT ${COLUMNS} FROM partners
      WHERE account_id = ? AND instr(lower(name), lower(?)) > 0 ORDER BY created_at DESC, rowid DESC`
    const found = this.store.prepare<unknown[], StoredPartner>(sql).all(account.id, search.trim())
    return found.map(partner => toRow(partner, account))
  }

  get(account: Account, wkpCode: string): PartnerRow {
    const sql = `SELECT ${COLUMNS} FROM partners WHERE account_id = ? AND wkp_code = ?`
    const found = this.store.prepare<unknown[], StoredPartner>(sql).get(account.id, wkpCode)
    if (!found) throw new Refusal('没有找到这个数字伙伴，它可能已被删除。')
    return toRow(found, account)
  }

  /** Chromium repeats a request whose connection broke, and each folder belongs to one partner. */
  addWorkspace(account: Account, { name, icon, remark = '', path }: NewWorkspace): string {
    const sql = 'SELECT wkp_code FROM partners WHERE account_id = ? AND owner_dir = ?'
    const existing = this.store.prepare<unknown[], string>(sql).pluck().get(account.id, path)
    // The values of the first request stay, and the name, icon and remark of the repeat are
    // dropped.
    if (existing) return existing
    const wkpCode = newCode('wkp')
    const now = Date.now()
    this.store
      .prepare('INSERT INTO partners VALUES (?, ?, ?, ?, ?, ?, ?, NULL, ?, ?)')
      .run(wkpCode, newCode('dh'), account.id, name, icon, remark, path, now, now)
    return wkpCode
  }

  /** Repeating it after a broken connection changes nothing. */
  createInstance(account: Account, payload: DigitalHumanInstancePayload): PartnerRow {
    // What is left in `instance` once the fields with columns of their own are taken out is stored
    // as JSON.
    const { wkpCode, displayName, description, avatar, ...instance } = payload
    // Must come before the update, which goes by workspace code alone: this refuses a partner of
    // another account. It also supplies the values to keep. A null description keeps the remark
    // but an empty one replaces it, while a null or empty avatar keeps the icon.
    const { remark, wkpIcon } = this.get(account, wkpCode)
    this.store
      .prepare('UPDATE partners SET name = ?, remark = ?, icon = ?, instance = ?, updated_at = ? WHERE wkp_code = ?')
      .run(displayName, description ?? remark, avatar || wkpIcon, JSON.stringify(instance), Date.now(), wkpCode)
    return this.get(account, wkpCode)
  }

  update(account: Account, { code, name, description, avatar }: PartnerChanges): void {
    // Unlike in `createInstance`, a null description empties the remark here.
    const { changes } = this.store
      .prepare('UPDATE partners SET name = ?, remark = ?, icon = ?, updated_at = ? WHERE account_id = ? AND code = ?')
      .run(name, description ?? '', avatar, Date.now(), account.id, code)
    if (changes === 0) throw new Refusal('没有找到这个数字伙伴，它可能已被删除。')
  }

  /** The workspace and its app bindings go with it. */
  delete(account: Account, code: string): void {
    const { changes } = this.store
      .prepare('DELETE FROM partners WHERE account_id = ? AND code = ?')
      .run(account.id, code)
    if (changes === 0) throw new Refusal('没有找到这个数字伙伴，它可能已被删除。')
  }
}

function toRow(partner: StoredPartner, account: Account): PartnerRow {
  const { wkpCode, code, name, icon, remark, ownerDir, instance, createdAt, updatedAt } = partner
  const createTime = new Date(createdAt).toISOString()
  // Only this class writes the column.
  const origin: Instance = instance ? JSON.parse(instance) : NO_INSTANCE
  // `appInstanceList` is empty at this point, and the route that lists partners fills it from the
  // bindings.
  return {
    code,
    wkpCode,
    wkpName: name,
    wkpIcon: icon,
    ownerDir,
    remark,
    userId: account.id,
    version: 1,
    startTime: createTime,
    endTime: '',
    ...origin,
    status: 1,
    createTime,
    updateTime: new Date(updatedAt).toISOString(),
    appInstanceList: [],
  }
}

/*
 * Keeps an account's apps in the database and tells which partners they are bound to. An own app
 * is stored whole as JSON, while an app taken from the store is stored by its code and its details
 * come from the store's list at each reading. `all` merges both kinds, and listing, lookup,
 * releasing and binding build on it. `toRow` then shapes an app for the client, with the partners
 * that use it. Changes that touch several tables run in one transaction.
 */
import { randomBytes } from 'node:crypto'
import type { AppInfo, CloudAppRow } from '../../../common/cloud/apps'
import type { PartnerAppRow } from '../../../common/cloud/partners'
import { Refusal } from '../refusal'
import type { StoreApp } from '../seeds/apps'
import type { Store } from '../store'
import type { Account } from './accounts'

/**
 * Both kinds of app in one shape: `source` is 0 for an own app and 1 for one from the store. Times
 * are epoch milliseconds.
 */
interface AccountApp {
  info: AppInfo
  source: number
  createdAt: number
  updatedAt: number
}

const missing = () => new Refusal('没有找到这个应用，它可能已被删除，或还没有从应用商店获取。')

/** An account's apps: its own, and those that it took from the store. Partners may use what is bound to them. */
export class Apps {
  /** For tests: how many lists leave out a new binding. */
  lateBindings = 0
  /**
   * Counts, for a workspace code and app code joined by a slash, the readings that still leave the
   * binding out.
   */
  private readonly hiddenBindings = new Map<string, number>()

  constructor(
    private readonly store: Store,
    private readonly storeApps: readonly StoreApp[],
  ) {}

  /** The last changed first. */
  list(account: Account, search = ''): CloudAppRow[] {
    const wanted = search.trim().toLowerCase()
    // Read once for all rows, because each reading uses up one turn of the hidden bindings.
    const bindings = this.visibleBindings(account)
    return this.all(account)
      .filter(({ info }) => info.name.toLowerCase().includes(wanted))
      .sort((one, other) => other.updatedAt - one.updatedAt)
      .map(app => toRow(app, bindings))
  }

  info(account: Account, appCode: string): AppInfo {
    const app = this.all(account).find(({ info }) => info.appCode === appCode)
    if (!app) throw missing()
    return app.info
  }

  /** Without a code it becomes a new app. */
  release(account: Account, given: AppInfo): CloudAppRow {
    // An empty code means a new app, which gets `app_` and 16 hex digits from 8 random bytes.
    const appCode = given.appCode || `app_${randomBytes(8).toString('hex')}`
    if (this.storeApps.some(({ info }) => info.appCode === appCode)) {
      throw new Refusal('应用商店的应用不能修改，请创建一个自己的应用。')
    }
    // The code goes into the JSON too, because `all` takes an own app's code from there and later
    // lookups compare it.
    const info = JSON.stringify({ ...given, appCode })
    const now = Date.now()
    if (!given.appCode) {
      this.store.prepare('INSERT INTO apps VALUES (?, ?, ?, ?, ?)').run(appCode, account.id, info, now, now)
    } else {
      const { changes } = this.store
        .prepare('UPDATE apps SET info = ?, updated_at = ? WHERE code = ? AND account_id = ?')
        .run(info, now, appCode, account.id)
      // No row matches if the code is unknown or belongs to another account, and both get the same
      // answer.
      if (changes === 0) throw missing()
    }
    // Read back from the table, so that an updated app keeps the creation time of its first
    // release.
    const released = this.all(account).find(app => app.info.appCode === appCode)
    if (!released) throw missing()
    return toRow(released, this.visibleBindings(account))
  }

  /** An app of the store only leaves the account, which can take it again. */
  delete(account: Account, appCode: string): void {
    // In one transaction, so that the app and its bindings go together or not at all.
    this.store.transaction(() => {
      const own = this.store.prepare('DELETE FROM apps WHERE account_id = ? AND code = ?').run(account.id, appCode)
      const acquired = this.store
        .prepare('DELETE FROM acquired_apps WHERE account_id = ? AND app_code = ?')
        .run(account.id, appCode)
      if (own.changes + acquired.changes === 0) throw missing()
      // Other accounts may have bound the same store app, so only the bindings of this account's
      // partners go.
      this.store
        .prepare(
          'DELETE FROM bindings WHERE app_code = ? AND wkp_code IN (SELECT wkp_code FROM partners WHERE account_id = ?)',
        )
        .run(appCode, account.id)
    })()
  }

  /** Whether the account lacked it. */
  acquire(account: Account, appCode: string): boolean {
    if (!this.storeApps.some(({ info }) => info.appCode === appCode)) throw new Refusal('应用商店中没有这个应用。')
    // A repeat is ignored and changes 0 rows, which answers false and keeps the first time of
    // taking it.
    const sql = 'INSERT OR IGNORE INTO acquired_apps VALUES (?, ?, ?)'
    return this.store.prepare(sql).run(account.id, appCode, Date.now()).changes > 0
  }

  /** All or none. Answers the codes that the partner had already. */
  bind(account: Account, wkpCode: string, appCodes: readonly string[]): string[] {
    // A code that is neither the account's nor in the store makes `acquire` throw, which rolls
    // back what was written for the codes before it. The caller looks up the partner under the
    // account first.
    return this.store.transaction(() => {
      const owned = new Set(this.all(account).map(({ info }) => info.appCode))
      const bound: string[] = []
      // The set drops repeats within one request. Otherwise the second insert of a code would
      // change nothing and report it as bound before.
      for (const appCode of new Set(appCodes)) {
        if (!owned.has(appCode)) this.acquire(account, appCode)
        const { changes } = this.store.prepare('INSERT OR IGNORE INTO bindings VALUES (?, ?)').run(wkpCode, appCode)
        if (changes === 0) bound.push(appCode)
        else if (this.lateBindings > 0) this.hiddenBindings.set(`${wkpCode}/${appCode}`, this.lateBindings)
      }
      return bound
    })()
  }

  /**
   * Takes no account, so the caller must have found the partner under its account.
   */
  unbind(wkpCode: string, appCode: string): void {
    this.store.prepare('DELETE FROM bindings WHERE wkp_code = ? AND app_code = ?').run(wkpCode, appCode)
  }

  /** The apps of each partner, by its workspace code. */
  byPartner(account: Account): Map<string, PartnerAppRow[]> {
    const apps = new Map(this.all(account).map(({ info }) => [info.appCode, info]))
    const byPartner = new Map<string, PartnerAppRow[]>()
    // Reads `bindings` directly, so a new binding shows here at once and the hidden counts stay as
    // they are.
    for (const { wkpCode, appCode } of this.bindings(account)) {
      const info = apps.get(appCode)
      if (!info) continue
      const row = { appCode, appName: info.name, appIcon: info.icon, appVersion: info.version, wkpCode }
      byPartner.set(wkpCode, [...(byPartner.get(wkpCode) ?? []), row])
    }
    return byPartner
  }

  private all(account: Account): AccountApp[] {
    const own = this.store
      .prepare<unknown[], { info: string; createdAt: number; updatedAt: number }>(
        'SELECT info, created_at AS createdAt, updated_at AS updatedAt FROM apps WHERE account_id = ?',
      )
      .all(account.id)
    const acquired = this.store
      .prepare<unknown[], { appCode: string; createdAt: number }>(
        'SELECT app_code AS appCode, created_at AS createdAt FROM acquired_apps WHERE account_id = ?',
      )
      .all(account.id)
    return [
      ...own.map(app => ({ ...app, info: JSON.parse(app.info) as AppInfo, source: 0 })),
      ...acquired.flatMap(({ appCode, createdAt }) => {
        // An app that the store's list no longer has is left out, though its row stays in the
        // table.
        const app = this.storeApps.find(({ info }) => info.appCode === appCode)
        return app ? { info: app.info, source: 1, createdAt, updatedAt: createdAt } : []
      }),
    ]
  }

  private bindings(account: Account): { wkpCode: string; wkpName: string; appCode: string }[] {
    const sql = `SELECT b.wkp_code AS wkpCode, p.name AS wkpName, b.app_code AS appCode
      FROM bindings b JOIN partners p USING (wkp_code) WHERE p.account_id = ? ORDER BY p.created_at`
    return this.store.prepare<unknown[], { wkpCode: string; wkpName: string; appCode: string }>(sql).all(account.id)
  }

  /**
   * Reading changes state. With `lateBindings` at 2, the first call hides a new binding and lowers
   * its count to 1, the second hides it and drops the entry, and the third shows it. `release`
   * uses up a turn just as `list` does.
   */
  private visibleBindings(account: Account): ReturnType<Apps['bindings']> {
    return this.bindings(account).filter(({ wkpCode, appCode }) => {
      const key = `${wkpCode}/${appCode}`
      const lists = this.hiddenBindings.get(key) ?? 0
      if (lists > 1) this.hiddenBindings.set(key, lists - 1)
      else this.hiddenBindings.delete(key)
      return lists === 0
    })
  }
}

function toRow(
  { info, source, createdAt, updatedAt }: AccountApp,
  bindings: ReturnType<Apps['bindings']>,
): CloudAppRow {
  const { appCode, name, icon, description, version, schemaPath, manifest } = info
  return {
    code: appCode,
    name,
    icon,
    description,
    version,
    schemaPath,
    manifest,
    source,
    expirationTime: '',
    createTime: new Date(createdAt).toISOString(),
    updateTime: new Date(updatedAt).toISOString(),
    relationWkpList: bindings
      .filter(binding => binding.appCode === appCode)
      .map(({ wkpCode, wkpName }) => ({ wkpCode, wkpName })),
  }
}

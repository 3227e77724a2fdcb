import type { DatabaseRuntime } from '../../store/database-runtime'

const PREFIX = 'owed_result:'

/** A run whose end its conversation has not heard of yet. */
export interface OwedResult {
  /** Of the app's task, or of the workflow's run. */
  id: string
  sessionId: string
  /** What the user reads there if the agent never gets to tell. */
  lastWord: string
}

export const cutOff = (appName: string): string =>
  `程序在应用「${appName}」给出结果之前退出了。它不会自动重来；它做到了哪一步，请看“运行日志”。`

export const untold = (subject: string, status: string): string =>
  `${subject}${status === 'completed' ? '已经运行完了，不必重来，只是' : '没有运行成功，'}数字伙伴没能把结果告诉您。详情请看“运行日志”。`

/** Outlives the process, so that no conversation waits for ever for a result that a quit or a crash has cut off. */
export class OwedResults {
  constructor(private readonly database: DatabaseRuntime) {}

  put(owed: OwedResult): void {
    this.database.transaction(connection =>
      connection
        .prepare('REPLACE INTO app_settings (key, value_json, updated_at) VALUES (?, ?, ?)')
        .run(PREFIX + owed.id, JSON.stringify(owed), Date.now()),
    )
  }

  remove(id: string): void {
    this.database.transaction(connection =>
      connection.prepare('DELETE FROM app_settings WHERE key = ?').run(PREFIX + id),
    )
  }

  list(): OwedResult[] {
    const rows = this.database.read(connection =>
      connection
        .prepare<[string], string>('SELECT value_json FROM app_settings WHERE key GLOB ? ORDER BY updated_at')
        .pluck()
        .all(`${PREFIX}*`),
    )
    // Only `put` writes these rows.
    return rows.map(row => JSON.parse(row))
  }
}

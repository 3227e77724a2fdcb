/*
 * Keeps one JSON text of run parameters for each pair of app and workspace. The service checks
 * what the caller gave and passes it to the repository, which seals passwords on the way into the
 * table and opens them on the way out, so callers see plain text. Missing input comes back as a
 * failed outcome, while malformed JSON and unknown apps or workspaces are thrown as errors.
 */
import { errorText } from '../../../common/error-text'
import type { Outcome } from '../../../common/ipc/contract'
import { isRecord } from '../../../common/is-record'
import type { DatabaseRuntime } from '../../store/database-runtime'
import { textOrNull } from '../../store/stored-values'
import { openPasswordValues, sealPasswordValues } from './password-values'

/** What the user last entered for each app of each partner. Passwords are sealed in the table. */
export class AppRunParamsRepository {
  constructor(private readonly database: DatabaseRuntime) {}

  getAppRunParams(appCode: string, wkpCode: string): string | null {
    // The join hides the parameters of a workspace marked as deleted, though their row may still
    // be there.
    const stored = this.database.read(connection =>
      connection
        .prepare<string[], string>(
          `SELECT params_json FROM app_run_params JOIN workspaces ON workspaces.id = workspace_id
           WHERE app_id = ? AND workspace_id = ? AND deleted_at IS NULL`,
        )
        .pluck()
        .get(appCode, wkpCode),
    )
    return stored ? openPasswordValues(stored) : null
  }

  saveAppRunParams(appCode: string, wkpCode: string, paramsJson: string): void {
    // This has to come before sealing, which hands back anything but an object unchanged.
    if (!isRecord(parseParams(paramsJson))) throw new Error('paramsJson must contain a JSON object')
    const sealed = sealPasswordValues(paramsJson)
    // The checks share a transaction with the write, so neither the app nor the workspace can go
    // away in between.
    this.database.transaction(connection => {
      if (!connection.prepare('SELECT 1 FROM apps WHERE id = ?').get(appCode)) {
        throw new Error(`APP not found: ${appCode}`)
      }
      if (!connection.prepare('SELECT 1 FROM workspaces WHERE id = ? AND deleted_at IS NULL').get(wkpCode)) {
        throw new Error(`Workspace not found: ${wkpCode}`)
      }
      // Saving again for the same pair replaces the text and the time instead of adding a row.
      connection
        .prepare(
          `INSERT INTO app_run_params (app_id, workspace_id, params_json, updated_at) VALUES (?, ?, ?, ?)
           ON CONFLICT DO UPDATE SET params_json = excluded.params_json, updated_at = excluded.updated_at`,
        )
        .run(appCode, wkpCode, sealed, Date.now())
    })
  }
}

function parseParams(paramsJson: string): unknown {
  try {
    return JSON.parse(paramsJson)
  } catch (error) {
    throw new Error(`paramsJson must be valid JSON: ${errorText(error)}`)
  }
}

interface PartnerApp {
  appCode?: string
  wkpCode?: string
}

export class AppRunParamsService {
  constructor(private readonly repository: AppRunParamsRepository) {}

  getParams(app?: PartnerApp): Outcome<{ paramsJson: string | null }> {
    const [appCode, wkpCode] = [textOrNull(app?.appCode), textOrNull(app?.wkpCode)]
    if (!appCode || !wkpCode) return { success: false, error: '缺少 appCode 或 wkpCode' }
    return { success: true, paramsJson: this.repository.getAppRunParams(appCode, wkpCode) }
  }

  setParams(app?: PartnerApp & { paramsJson?: unknown }): Outcome {
    const [appCode, wkpCode] = [textOrNull(app?.appCode), textOrNull(app?.wkpCode)]
    // A missing value ends as an empty text and is refused below. An object becomes its JSON, so
    // {} is stored as "{}", while a number such as 5 passes here as "5" and is thrown out by the
    // repository.
    const given = app?.paramsJson ?? ''
    const paramsJson = typeof given === 'string' ? given : JSON.stringify(given)
    if (!appCode || !wkpCode || !paramsJson.trim()) return { success: false, error: '缺少必要参数' }
    this.repository.saveAppRunParams(appCode, wkpCode, paramsJson)
    return { success: true }
  }
}

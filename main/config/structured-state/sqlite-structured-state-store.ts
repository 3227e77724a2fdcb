/*
 * Connects the store's interface to the functions that read and write rows. Calls that name a
 * folder go through the private read and write helpers, which look up the workspace id and throw
 * for an unknown folder before the operation starts. Permission rules and session states go to the
 * database directly, since their functions resolve the scope or the session themselves. The row
 * functions get their connection from here, and with it the transaction they work in.
 */
import type { Connection, DatabaseRuntime } from '../../store/database-runtime'
import { deleteRetries, insertRetry, loadRetries } from './automation-retry-rows'
import { appendEvent, appendRun, deleteRunsAndRetries, lastRunTimes, listRuns } from './automation-run-rows'
import { loadRuleSet, saveRuleSet } from './permission-rule-rows'
import { loadPermissionState, savePermissionState } from './session-permission-rows'
import type {
  ConfigurationDocument,
  PermissionRuleScope,
  SessionPermissionState,
  StructuredStateStore,
  WorkspaceDomain,
} from './structured-state-store'
import { requireWorkspaceId } from './values'
import { loadDomain, saveDomain } from './workspace-domains'

/** Every write is one transaction together with its event, so a failure leaves the database as it was. */
export class SqliteStructuredStateStore implements StructuredStateStore {
  constructor(private readonly database: DatabaseRuntime) {}

  loadWorkspaceDomain(workspaceRootPath: string, domain: WorkspaceDomain): ConfigurationDocument | null {
    return this.read(workspaceRootPath, (connection, id) => loadDomain(connection, id, domain))
  }

  saveWorkspaceDomain(workspaceRootPath: string, domain: WorkspaceDomain, document: ConfigurationDocument): void {
    this.write(workspaceRootPath, (connection, id) => saveDomain(connection, id, domain, document))
  }

  loadPermissionRules(scope: PermissionRuleScope): ConfigurationDocument | null {
    // The user scope has no folder, so the read helper, which demands one, does not fit here. For
    // the other scopes loadRuleSet looks up the workspace itself.
    return this.database.read(connection => loadRuleSet(connection, scope))
  }

  savePermissionRules(scope: PermissionRuleScope, rules: ConfigurationDocument): void {
    this.database.transaction(connection => saveRuleSet(connection, scope, rules))
  }

  appendAutomationHistory(workspaceRootPath: string, entry: ConfigurationDocument): void {
    this.write(workspaceRootPath, (connection, id) => appendRun(connection, id, entry))
  }

  listAutomationHistory(workspaceRootPath: string, automationId: string, limit?: number): ConfigurationDocument[] {
    return this.read(workspaceRootPath, (connection, id) => listRuns(connection, id, automationId, limit))
  }

  getAutomationLastExecuted(workspaceRootPath: string): Record<string, number> {
    return this.read(workspaceRootPath, lastRunTimes)
  }

  appendAutomationEvent(workspaceRootPath: string, event: ConfigurationDocument): void {
    this.write(workspaceRootPath, (connection, id) => appendEvent(connection, id, event))
  }

  loadAutomationRetryQueue(workspaceRootPath: string): ConfigurationDocument[] {
    return this.read(workspaceRootPath, loadRetries)
  }

  appendAutomationRetry(workspaceRootPath: string, entry: ConfigurationDocument): void {
    this.write(workspaceRootPath, (connection, id) => insertRetry(connection, id, entry))
  }

  replaceAutomationRetryQueue(
    workspaceRootPath: string,
    entries: readonly ConfigurationDocument[],
    replacedIds?: readonly string[],
  ): void {
    // The old rows go first, so that an entry can come back under its own id, for example a retry
    // with a later time. Without replacedIds the whole queue is cleared. Both steps share one
    // transaction: if an insert fails, the former queue remains.
    this.write(workspaceRootPath, (connection, id) => {
      deleteRetries(connection, id, replacedIds)
      for (const entry of entries) insertRetry(connection, id, entry)
    })
  }

  deleteAutomationOperationalData(workspaceRootPath: string, automationIds: readonly string[]): void {
    // With no ids there is nothing to delete, so the call ends before a transaction starts and
    // before the folder is looked up.
    if (automationIds.length === 0) return
    this.write(workspaceRootPath, (connection, id) => deleteRunsAndRetries(connection, id, automationIds))
  }

  loadSessionPermissionState(sessionId: string): SessionPermissionState | null {
    return this.database.read(connection => loadPermissionState(connection, sessionId))
  }

  saveSessionPermissionState(state: SessionPermissionState): void {
    // A session id suffices here, because the save itself checks in its SQL whether the session
    // still exists.
    this.database.transaction(connection => savePermissionState(connection, state))
  }

  /**
   * Finds the workspace on the same connection that the operation gets, so both see the same
   * database. The operation's result is passed on as it is.
   */
  private read<T>(workspaceRootPath: string, operation: (connection: Connection, workspaceId: string) => T): T {
    return this.database.read(connection => operation(connection, requireWorkspaceId(connection, workspaceRootPath)))
  }

  /**
   * The lookup belongs inside the transaction: the id then comes from the same state of the
   * database that the operation changes. An error from either one undoes the whole write.
   */
  private write(workspaceRootPath: string, operation: (connection: Connection, workspaceId: string) => void): void {
    this.database.transaction(connection => operation(connection, requireWorkspaceId(connection, workspaceRootPath)))
  }
}

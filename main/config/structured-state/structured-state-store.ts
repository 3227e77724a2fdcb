/*
 * Sets out which configuration a store keeps and how callers read and write it, without tying them
 * to SQLite. An implementation is handed to configureStructuredStateStore, and other code gets at
 * it through the two getters at the end. Documents are plain records, so their form is checked
 * when they are saved and not by these types.
 */
import { installOnce } from '../../store/install-once'

/**
 * Each name is also the key of the list in its document and a part of the stored policy kind and
 * of the event type. Renaming one would cut it off from the rows already saved.
 */
export type WorkspaceDomain = 'labels' | 'statuses' | 'views' | 'automations'

/** A configuration document as its caller shapes it; the store splits it into rows. */
export type ConfigurationDocument = Record<string, unknown>

/**
 * A source is identified by its slug within a workspace, so two workspaces can each hold rules of
 * their own for "github".
 */
export type PermissionRuleScope =
  | { type: 'user' }
  | { type: 'workspace'; workspaceRootPath: string }
  | { type: 'source'; workspaceRootPath: string; sourceSlug: string }

export interface SessionPermissionState {
  sessionId: string
  permissionMode: string
  previousPermissionMode?: string
  modeVersion: number
  /**
   * ISO text here but milliseconds in the database. Text that cannot be read as a date is saved as
   * the current time.
   */
  lastChangedAt: string
  /** "user", "system", "restore", … */
  lastChangedBy: string
  /**
   * 0 is a value of its own and not the same as a missing field.
   */
  lastUserSignalConsumedModeVersion?: number
}

/** The structured configuration of each workspace, addressed by its root folder. */
export interface StructuredStateStore {
  /**
   * Null says that the domain was never saved, which differs from a document with an empty list.
   */
  loadWorkspaceDomain(workspaceRootPath: string, domain: WorkspaceDomain): ConfigurationDocument | null
  saveWorkspaceDomain(workspaceRootPath: string, domain: WorkspaceDomain, document: ConfigurationDocument): void
  loadPermissionRules(scope: PermissionRuleScope): ConfigurationDocument | null
  savePermissionRules(scope: PermissionRuleScope, rules: ConfigurationDocument): void
  appendAutomationHistory(workspaceRootPath: string, entry: ConfigurationDocument): void
  /**
   * Gives the newest runs first: 50 without a limit, otherwise between 1 and 200.
   */
  listAutomationHistory(workspaceRootPath: string, automationId: string, limit?: number): ConfigurationDocument[]
  getAutomationLastExecuted(workspaceRootPath: string): Record<string, number>
  appendAutomationEvent(workspaceRootPath: string, event: ConfigurationDocument): void
  loadAutomationRetryQueue(workspaceRootPath: string): ConfigurationDocument[]
  appendAutomationRetry(workspaceRootPath: string, entry: ConfigurationDocument): void
  /** Removes the rows with the given ids, or all of them, and writes the entries. */
  replaceAutomationRetryQueue(
    workspaceRootPath: string,
    entries: readonly ConfigurationDocument[],
    replacedIds?: readonly string[],
  ): void
  deleteAutomationOperationalData(workspaceRootPath: string, automationIds: readonly string[]): void
  loadSessionPermissionState(sessionId: string): SessionPermissionState | null
  saveSessionPermissionState(state: SessionPermissionState): void
}

const port = installOnce<StructuredStateStore>('StructuredStateStore is not configured by the main process')

export const configureStructuredStateStore = port.install
export const getStructuredStateStore = port.reach
export const getConfiguredStructuredStateStore = port.peek

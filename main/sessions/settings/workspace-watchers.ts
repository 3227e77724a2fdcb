import type { Workspace } from '../../../common/config/stored-config'
import { errorText } from '../../../common/error-text'
import { AutomationSystem } from '../../config/automations/automation-system'
import { appendAutomationHistoryEntry, createPromptHistoryEntry } from '../../config/automations/history'
import type { PendingPrompt } from '../../config/automations/prompt-handler'
import { ConfigWatcher } from '../../config/config-watcher'
import { shortLogHash } from '../../logging/log-hash'
import { sessionLog } from '../session-platform'
import type { Service, SessionServices } from '../session-services'

type Services = Pick<SessionServices, 'broadcasts' | 'sources' | 'automations'>
type WatchedWorkspace = Pick<Workspace, 'id' | 'rootPath'>

/** Keeps the sessions and pages of a workspace up to date with its configuration, and runs its automations. */
export class WorkspaceWatchers implements Service<'watchers'> {
  /** By root folder. */
  private readonly watched = new Map<string, { watcher: ConfigWatcher; automations: AutomationSystem }>()

  constructor(private readonly services: Services) {}

  setupConfigWatcher(rootPath: string, id: string): void {
    if (this.watched.has(rootPath)) return
    sessionLog.info('Setting up ConfigWatcher for workspace', { id, workspaceRootHash: shortLogHash(rootPath) })
    const automations = new AutomationSystem({
      workspaceRootPath: rootPath,
      workspaceId: id,
      enableScheduler: true,
      onPromptsReady: prompts => void this.runPrompts({ id, rootPath }, prompts),
      onError: (event, error) => sessionLog.error(`Automation failed for ${event}: ${errorText(error)}`),
    })
    sessionLog.info(`Initialized AutomationSystem for workspace ${id}`)
    const watcher = this.createWatcher({ id, rootPath })
    watcher.start()
    this.watched.set(rootPath, { watcher, automations })
  }

  private createWatcher({ id, rootPath }: WatchedWorkspace): ConfigWatcher {
    const { broadcasts, sources } = this.services
    return new ConfigWatcher(rootPath, {
      onSourceChange: (slug, source) => sessionLog.info(`Source '${slug}' changed: ${source ? 'updated' : 'deleted'}`),
      onSourceGuideChange: slug => sessionLog.info(`Source '${slug}' guide changed`),
      // Follows each of the two above.
      onSourcesListChange: all => {
        broadcasts.broadcastSourcesChanged(id, all)
        sources
          .reloadSourcesForWorkspace(rootPath)
          .catch(error => sessionLog.error(`Failed to reload the sources of workspace ${id}:`, error))
      },
      onStatusIconChange: () => broadcasts.broadcastStatusesChanged(id),
      onError: (_path, error) =>
        sessionLog.error(`Failed to read the changed configuration of workspace ${id}:`, error),
    })
  }

  /** Never fails: what became of each prompt stands in the history. */
  private async runPrompts(workspace: WatchedWorkspace, prompts: readonly PendingPrompt[]): Promise<void> {
    const runs = prompts.map(prompt => this.services.automations.executePromptAutomation(workspace, prompt))
    for (const [index, result] of (await Promise.allSettled(runs)).entries()) {
      const { matcherId, prompt } = prompts[index] ?? {}
      if (!matcherId) continue
      const outcome =
        result.status === 'fulfilled'
          ? { ok: true, sessionId: result.value.sessionId }
          : { ok: false, error: errorText(result.reason) }
      await appendAutomationHistoryEntry(
        workspace.rootPath,
        createPromptHistoryEntry({ matcherId, prompt, ...outcome }),
      ).catch(error => sessionLog.error('[Automations] Failed to write history:', error))
      if (outcome.ok) sessionLog.info(`[Automations] Created session ${outcome.sessionId} from prompt action`)
      else sessionLog.error(`[Automations] Failed to execute prompt action ${index + 1}:`, outcome.error)
    }
  }

  getAutomationSystem(workspaceRootPath: string): AutomationSystem | undefined {
    return this.watched.get(workspaceRootPath)?.automations
  }

  notifyConfigFileChange(workspaceRootPath: string, relativePath: string): void {
    this.watched.get(workspaceRootPath)?.watcher.notifyFileChange(relativePath)
  }

  notifyAutomationsChanged(workspaceId: string, workspaceRootPath: string): void {
    const reload = this.getAutomationSystem(workspaceRootPath)?.reloadConfig()
    if (reload && reload.errors.length > 0) throw new Error(`Failed to reload automations: ${reload.errors.join('; ')}`)
    this.services.broadcasts.broadcastAutomationsChanged(workspaceId)
  }

  notifyLabelsChanged(workspaceId: string, workspaceRootPath: string): void {
    this.services.broadcasts.broadcastLabelsChanged(workspaceId)
    this.getAutomationSystem(workspaceRootPath)
      ?.emitLabelConfigChange()
      .catch(error => sessionLog.error('[Automations] Failed to emit LabelConfigChange:', error))
  }

  dispose(): void {
    for (const { watcher, automations } of this.watched.values()) {
      watcher.stop()
      automations.dispose()
    }
    this.watched.clear()
  }
}

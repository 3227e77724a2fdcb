/*
 * Sets up one configuration watcher and one automation system for each root folder, and connects
 * them to the pages, the sessions' sources and the prompt runner. Changes arrive either from the
 * watcher's callbacks or through the notify methods, and leave as broadcasts. A changed list of
 * sources also makes sessions let go of their connections. Prompts that an automation system has
 * ready are run here, and their outcomes are written to the history. The map of automation systems
 * is shared with its readers, so its entries must come and go together with the watchers.
 */
import type { Workspace } from '../../../common/config/stored-config'
import { errorText } from '../../../common/error-text'
import { AutomationSystem } from '../../config/automations/automation-system'
import { appendAutomationHistoryEntry, createPromptHistoryEntry } from '../../config/automations/history'
import type { PendingPrompt } from '../../config/automations/prompt-handler'
import { ConfigWatcher } from '../../config/config-watcher'
import { shortLogHash } from '../../logging/log-hash'
import type { PromptAutomations } from '../creation/prompt-automations'
import type { ConfigBroadcasts } from '../registry/config-broadcasts'
import { sessionLog } from '../session-platform'
import type { SessionSources } from './session-sources'

type WatchedWorkspace = Pick<Workspace, 'id' | 'rootPath'>

/** Keeps the sessions and pages of a workspace up to date with its configuration, and runs its automations. */
export class WorkspaceWatchers {
  /** By root folder. */
  private readonly watchers = new Map<string, ConfigWatcher>()

  constructor(
    /** By root folder too. Others read it, and only this class writes it. */
    private readonly automationSystems: Map<string, AutomationSystem>,
    private readonly broadcasts: ConfigBroadcasts,
    private readonly sources: SessionSources,
    private readonly automations: PromptAutomations,
  ) {}

  /**
   * A second call for the same root folder does nothing, even with another id, so callers need not
   * keep track of what is already watched.
   */
  setupConfigWatcher(rootPath: string, id: string): void {
    if (this.watchers.has(rootPath)) return
    sessionLog.info('Setting up ConfigWatcher for workspace', { id, workspaceRootHash: shortLogHash(rootPath) })
    const automations = new AutomationSystem({
      workspaceRootPath: rootPath,
      workspaceId: id,
      enableScheduler: true,
      // Nobody waits for the run, which is possible because runPrompts deals with failed prompts
      // and failed history writes itself.
      onPromptsReady: prompts => void this.runPrompts({ id, rootPath }, prompts),
      onError: (event, error) => sessionLog.error(`Automation failed for ${event}: ${errorText(error)}`),
    })
    sessionLog.info(`Initialized AutomationSystem for workspace ${id}`)
    const watcher = this.createWatcher({ id, rootPath })
    watcher.start()
    this.watchers.set(rootPath, watcher)
    this.automationSystems.set(rootPath, automations)
  }

  private createWatcher({ id, rootPath }: WatchedWorkspace): ConfigWatcher {
    const { broadcasts, sources } = this
    return new ConfigWatcher(rootPath, {
      // Only logged here, as is the guide below, because the list callback that follows does the
      // work for both.
      onSourceChange: (slug, source) => sessionLog.info(`Source '${slug}' changed: ${source ? 'updated' : 'deleted'}`),
      onSourceGuideChange: slug => sessionLog.info(`Source '${slug}' guide changed`),
      // Follows each of the two above.
      onSourcesListChange: all => {
        // The pages get the new list directly. The sessions are handled by dropping connections,
        // and a failure there is logged because the watcher doesn't wait for it.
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
    // All prompts start together; the loop below only collects how they ended.
    const runs = prompts.map(prompt => this.automations.executePromptAutomation(workspace, prompt))
    // The results come in the order of the prompts and not of their finishing, so an index leads
    // back to its prompt. A rejected run is a result like the others and doesn't end the loop.
    for (const [index, result] of (await Promise.allSettled(runs)).entries()) {
      const { matcherId, prompt } = prompts[index] ?? {}
      // Without a matcherId there is no automation to file the outcome under, so such a prompt
      // gets neither a history entry nor a log line.
      if (!matcherId) continue
      const outcome =
        result.status === 'fulfilled'
          ? { ok: true, sessionId: result.value.sessionId }
          : { ok: false, error: errorText(result.reason) }
      // Entries are written one after the other. If one can't be written, that is logged and the
      // next prompt still gets its turn.
      await appendAutomationHistoryEntry(
        workspace.rootPath,
        createPromptHistoryEntry({ matcherId, prompt, ...outcome }),
      ).catch(error => sessionLog.error('[Automations] Failed to write history:', error))
      if (outcome.ok) sessionLog.info(`[Automations] Created session ${outcome.sessionId} from prompt action`)
      else sessionLog.error(`[Automations] Failed to execute prompt action ${index + 1}:`, outcome.error)
    }
  }

  /**
   * A folder that isn't watched is ignored.
   */
  notifyConfigFileChange(workspaceRootPath: string, relativePath: string): void {
    this.watchers.get(workspaceRootPath)?.notifyFileChange(relativePath)
  }

  notifyAutomationsChanged(workspaceId: string, workspaceRootPath: string): void {
    // Undefined when the workspace has no automation system. The pages are then told all the same,
    // whereas errors in a reload throw before the broadcast.
    const reload = this.automationSystems.get(workspaceRootPath)?.reloadConfig()
    if (reload && reload.errors.length > 0) throw new Error(`Failed to reload automations: ${reload.errors.join('; ')}`)
    this.broadcasts.broadcastAutomationsChanged(workspaceId)
  }

  /**
   * The pages hear first, and the automations that react to labels run on without being waited
   * for. With no automation system the whole chain is skipped, the catch included.
   */
  notifyLabelsChanged(workspaceId: string, workspaceRootPath: string): void {
    this.broadcasts.broadcastLabelsChanged(workspaceId)
    this.automationSystems
      .get(workspaceRootPath)
      ?.emitLabelConfigChange()
      .catch(error => sessionLog.error('[Automations] Failed to emit LabelConfigChange:', error))
  }

  /**
   * The watchers stop before the automation systems go, so no file change reaches one that is
   * already disposed. Emptying the maps also lets setupConfigWatcher start afresh for the same
   * folders.
   */
  dispose(): void {
    for (const watcher of this.watchers.values()) watcher.stop()
    for (const automations of this.automationSystems.values()) automations.dispose()
    this.watchers.clear()
    this.automationSystems.clear()
  }
}

/*
 * Sends one push through the publisher for each kind of configuration that changed, and keeps no
 * state of its own. Sources, statuses, labels, automations and skills concern the pages of one
 * workspace; the theme, the LLM connections and the default permissions go to all. Sources, skills
 * and the theme travel with the push, while the other pushes merely say that something is
 * different.
 */
import type { LoadedSkill } from '../../../common/config/skill'
import { pushes } from '../../../common/ipc/channels/pushes'
import type { PushTarget } from '../../../common/sessions/session-events'
import type { LoadedSource } from '../../../common/sources/source-types'
import type { SessionEventPublisher } from '../events/session-event-publisher'
import { sessionLog } from '../session-platform'

/** Tells the pages that configuration has changed. */
export class ConfigBroadcasts {
  constructor(private readonly publisher: SessionEventPublisher) {}

  /**
   * The id goes out twice: in the target, which selects the receivers, and as the first argument
   * for the page itself.
   */
  broadcastSourcesChanged(workspaceId: string, sources: LoadedSource[]): void {
    this.publisher.push(pushes.sourcesChanged, inWorkspace(workspaceId), workspaceId, sources)
  }

  broadcastStatusesChanged(workspaceId: string): void {
    sessionLog.info(`Broadcasting statuses changed for ${workspaceId}`)
    this.publisher.push(pushes.statusesChanged, inWorkspace(workspaceId), workspaceId)
  }

  broadcastLabelsChanged(workspaceId: string): void {
    sessionLog.info(`Broadcasting labels changed for ${workspaceId}`)
    this.publisher.push(pushes.labelsChanged, inWorkspace(workspaceId), workspaceId)
  }

  broadcastAutomationsChanged(workspaceId: string): void {
    sessionLog.info(`Broadcasting automations changed for ${workspaceId}`)
    this.publisher.push(pushes.automationsChanged, inWorkspace(workspaceId), workspaceId)
  }

  broadcastSkillsChanged(workspaceId: string, skills: LoadedSkill[]): void {
    sessionLog.info(`Broadcasting skills changed (${skills.length} skills)`)
    this.publisher.push(pushes.skillsChanged, inWorkspace(workspaceId), workspaceId, skills)
  }

  /**
   * The theme is passed on as it is given, without a look at its shape.
   */
  broadcastAppThemeChanged(theme: unknown): void {
    sessionLog.info('Broadcasting app theme changed')
    this.publisher.push(pushes.appThemeChanged, { to: 'all' }, theme)
  }

  broadcastLlmConnectionsChanged(): void {
    sessionLog.info('Broadcasting LLM connections changed')
    this.publisher.push(pushes.llmConnectionsChanged, { to: 'all' })
  }

  broadcastDefaultPermissionsChanged(): void {
    sessionLog.info('Broadcasting default permissions changed')
    // The null stands where the pushes for a workspace have their id.
    this.publisher.push(pushes.defaultPermissionsChanged, { to: 'all' }, null)
  }
}

/**
 * Standing below the class is fine, because the name is looked up when a method runs and not when
 * the class is defined.
 */
const inWorkspace = (workspaceId: string): PushTarget => ({ to: 'workspace', workspaceId })

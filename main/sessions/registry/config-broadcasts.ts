import type { LoadedSkill } from '../../../common/config/skill'
import type { LoadedSource } from '../../../common/sources/source-types'
import { sessionLog } from '../session-platform'
import type { Service, SessionServices } from '../session-services'

/** Tells the pages that configuration has changed. */
export class ConfigBroadcasts implements Service<'broadcasts'> {
  constructor(private readonly services: Pick<SessionServices, 'publisher'>) {}

  broadcastSourcesChanged(workspaceId: string, sources: LoadedSource[]): void {
    this.toWorkspace('sources:changed', workspaceId, sources)
  }

  broadcastStatusesChanged(workspaceId: string): void {
    sessionLog.info(`Broadcasting statuses changed for ${workspaceId}`)
    this.toWorkspace('statuses:changed', workspaceId)
  }

  broadcastLabelsChanged(workspaceId: string): void {
    sessionLog.info(`Broadcasting labels changed for ${workspaceId}`)
    this.toWorkspace('labels:changed', workspaceId)
  }

  broadcastAutomationsChanged(workspaceId: string): void {
    sessionLog.info(`Broadcasting automations changed for ${workspaceId}`)
    this.toWorkspace('automations:changed', workspaceId)
  }

  broadcastSkillsChanged(workspaceId: string, skills: LoadedSkill[]): void {
    sessionLog.info(`Broadcasting skills changed (${skills.length} skills)`)
    this.toWorkspace('skills:changed', workspaceId, skills)
  }

  broadcastAppThemeChanged(theme: unknown): void {
    sessionLog.info('Broadcasting app theme changed')
    this.services.publisher.push('theme:appChanged', { to: 'all' }, theme)
  }

  broadcastLlmConnectionsChanged(): void {
    sessionLog.info('Broadcasting LLM connections changed')
    this.services.publisher.push('LLM_Connection:changed', { to: 'all' })
  }

  broadcastDefaultPermissionsChanged(): void {
    sessionLog.info('Broadcasting default permissions changed')
    this.services.publisher.push('permissions:defaultsChanged', { to: 'all' }, null)
  }

  private toWorkspace(channel: string, workspaceId: string, ...args: unknown[]): void {
    this.services.publisher.push(channel, { to: 'workspace', workspaceId }, workspaceId, ...args)
  }
}

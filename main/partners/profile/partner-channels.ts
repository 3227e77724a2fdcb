import type { EventEmitter } from '../../../common/event-emitter'
import type {
  DingTalkBinding,
  WorkspaceChannelConfig,
  WorkspaceChannelInput,
  WorkspaceSessionProfile,
} from '../../../common/partners/profile'
import { STORED_SECRET_PLACEHOLDER } from '../../../common/partners/stored-secret'
import { log } from '../../logging/product-log'
import type { BusinessWorkspaces } from './business-workspaces'
import type { WorkspaceSessionStorage } from './workspace-session-storage'

/** Tells the code of a partner whose chat channels may have changed. */
export const CHANNEL_CONFIG_CHANGED = 'workspaceSession:channelConfigChanged'

/** The chat channels through which people reach a partner. */
export class PartnerChannels {
  constructor(
    private readonly storage: WorkspaceSessionStorage,
    private readonly workspaces: BusinessWorkspaces,
    private readonly events: EventEmitter,
  ) {}

  upsertChannelConfig(wkpCode: string, channel: WorkspaceChannelInput): WorkspaceSessionProfile {
    const { channelType, enabled } = channel
    const { channelConfigs } = this.storage.get(wkpCode)
    const stored = channelConfigs.find(config => config.channelType === channelType)
    const now = new Date().toISOString()
    if (enabled && !(stored?.enabled && stored.config.clientId === channel.config.clientId)) {
      this.assertFree(wkpCode, channel.config.clientId)
    }
    const { clientId, clientSecret, allowedSenders = stored?.config.allowedSenders } = channel.config
    const config = {
      clientId,
      clientSecret: clientSecret === STORED_SECRET_PLACEHOLDER ? (stored?.config.clientSecret ?? '') : clientSecret,
      allowedSenders,
    }
    const createdAt = channel.createdAt || stored?.createdAt || now
    const profile = this.save(wkpCode, [
      ...channelConfigs.filter(other => other !== stored),
      { channelType, enabled, config, createdAt, updatedAt: now },
    ])
    log.info('[workspace-session] digital human channel config saved', {
      wkpCode,
      channelType,
      enabled,
      hasClientId: Boolean(config.clientId),
      hasClientSecret: Boolean(config.clientSecret),
    })
    return profile
  }

  removeChannelConfig(wkpCode: string, channelType: string): WorkspaceSessionProfile {
    const { channelConfigs } = this.storage.get(wkpCode)
    const profile = this.save(
      wkpCode,
      channelConfigs.filter(config => config.channelType !== channelType),
    )
    log.info('[workspace-session] digital human channel config removed', { wkpCode, channelType })
    return profile
  }

  /** The robots that can be connected, with their secrets. */
  getDingTalkConfigs(): DingTalkBinding[] {
    // Until a new account's first list, the partners are those of whoever was signed in before.
    const partners = this.workspaces.listWorkspaces().filter(({ wkpCode }) => this.workspaces.hasWorkspace(wkpCode))
    return partners.flatMap(({ wkpCode, wkpName }) =>
      this.readChannels(wkpCode)
        .filter(({ channelType, enabled }) => channelType === 'dingtalk' && enabled)
        .filter(({ config }) => config.clientId.trim() && config.clientSecret.trim())
        .map(config => ({ wkpCode, wkpName, config })),
    )
  }

  /** A robot's messages reach one connection only, so with two partners nobody could tell which of them answers. */
  private assertFree(wkpCode: string, clientId: string): void {
    const holder = this.getDingTalkConfigs().find(
      other => other.wkpCode !== wkpCode && other.config.config.clientId.trim() === clientId.trim(),
    )
    if (holder) throw new Error(`这个机器人已经连接了数字伙伴“${holder.wkpName}”。请先在那里停用，或者换一个机器人。`)
  }

  /** One partner with a damaged profile must not silence the robots of all others. */
  private readChannels(wkpCode: string): WorkspaceChannelConfig[] {
    try {
      return this.storage.get(wkpCode).channelConfigs
    } catch (error) {
      log.warn('[workspace-session] the channels of a partner cannot be read', { wkpCode }, error)
      return []
    }
  }

  private save(wkpCode: string, channelConfigs: WorkspaceChannelConfig[]): WorkspaceSessionProfile {
    const profile = this.storage.upsert(wkpCode, { channelConfigs })
    this.events.emit(CHANNEL_CONFIG_CHANGED, wkpCode)
    return profile
  }
}

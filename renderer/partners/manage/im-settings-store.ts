/*
 * Keeps one partner's channel record and connection state, and sends the changes made to them.
 * Loading and saving both end in `show`, which takes the record from the answer, while the
 * connection is asked for apart from it, in a loop and after each successful save. Every change
 * sets `busy` first and clears it in `finally`, so a failure cannot leave the dialog locked.
 */
import {
  type ChannelState,
  type PageChannelConfig,
  type PageProfile,
  partnerChannels,
  workspaceSession,
} from '../../../common/ipc/channels/partners'
import { call } from '../../shell/bridge/call'
import { safeWorkspaceBridgeErrorMessage } from '../../shell/feedback/error-text'
import { appToast } from '../../shell/feedback/toast'
import { LiveStore } from '../../shell/stores/live-store'
import { secretToSend } from '../stored-secret'

const DINGTALK = 'dingtalk'
const STATE_POLL_INTERVAL_MS = 1500

interface ImSettingsState {
  loading: boolean
  /** Why the stored settings are unknown. A form in their place would overwrite them. */
  error: string
  /** A change is on its way. Each one replaces the whole record, so there is one at a time. */
  busy?: 'saving' | 'admitting' | 'removing'
  channel?: PageChannelConfig
  connection?: ChannelState
}

export interface ImSettingsForm {
  enabled: boolean
  clientId: string
  /** As a `SecretField` has it. */
  clientSecret: string | null
}

/** A partner's DingTalk robot: its keys, whether it is connected, and who may write to it. */
export class ImSettingsStore extends LiveStore<ImSettingsState> {
  constructor(private readonly wkpCode: string) {
    super({ loading: true, error: '' })
  }

  protected begin(life: AbortSignal) {
    void this.load()
    // The wait starts after the answer has been dealt with, so slow answers do not pile up in the
    // loop. A timer still pending when the life ends fires once more and stops at the check.
    const watch = async () => {
      if (life.aborted) return
      await this.askForConnection()
      setTimeout(watch, STATE_POLL_INTERVAL_MS)
    }
    void watch()
  }

  readonly load = () =>
    this.take(call(workspaceSession.get, this.wkpCode), this.show, failure => {
      console.error('加载 IM 配置失败:', failure)
      this.set(next => {
        next.loading = false
        next.error = safeWorkspaceBridgeErrorMessage(failure, '当前无法加载 IM 配置，请稍后重试')
      })
    })

  private readonly show = ({ channelConfigs }: PageProfile) =>
    this.set(next => {
      // Undefined if the partner has no such channel yet.
      next.channel = channelConfigs.find(({ channelType }) => channelType === DINGTALK)
      next.loading = false
      next.error = ''
    })

  private askForConnection() {
    const show = (connection?: ChannelState) =>
      this.set(next => {
        next.connection = connection
      })
    // A failed question clears the state, so the last known one does not stay on show as if it
    // still held.
    return this.takeLatest('connection', call(partnerChannels.getChannelState, this.wkpCode, DINGTALK), show, () =>
      show(undefined),
    )
  }

  /** Sends no list of senders, which keeps it. */
  async save({ enabled, ...typed }: ImSettingsForm): Promise<boolean> {
    const config = {
      clientId: typed.clientId.trim(),
      clientSecret: secretToSend(typed.clientSecret, this.state.channel?.hasClientSecret ?? false),
    }
    // Only switching on needs both values. An ID of two spaces is trimmed to nothing and refused
    // here with nothing sent, yet it may be saved while the robot is off.
    if (enabled && !(config.clientId && config.clientSecret)) {
      appToast.warning('启用钉钉机器人前，请填写 Client ID 和 Client Secret')
      return false
    }
    const isSaved = await this.store('saving', { enabled, config })
    if (isSaved) appToast.success(enabled ? '数字人钉钉机器人已启用' : 'IM 配置已保存')
    return isSaved
  }

  /** Saves the stored channel, whatever stands in the form. */
  async removeSender(senderId: string) {
    if (!this.state.channel) return
    const { enabled, config } = this.state.channel
    // Stays undefined where the record has no list. From ['a', 'b'] without 'a', ['b'] is sent.
    const allowedSenders = config.allowedSenders?.filter(id => id !== senderId)
    await this.store('removing', { enabled, config: { ...config, allowedSenders } })
  }

  /** Answers why the code was refused, or nothing. */
  async admitSender(code: string): Promise<string> {
    this.setBusy('admitting')
    try {
      const { senderId, senderName } = await call(partnerChannels.admitSender, this.wkpCode, DINGTALK, code)
      // The answer names the sender but does not bring the record, so the list is read again
      // before the success is told.
      await this.load()
      appToast.success(`已允许 ${senderName || senderId} 使用机器人`)
      return ''
    } catch (failure) {
      // Returned and not shown as a toast, so that the caller can place it.
      return safeWorkspaceBridgeErrorMessage(failure, '当前无法添加使用者，请稍后重试')
    } finally {
      this.setBusy(undefined)
    }
  }

  private async store(work: ImSettingsState['busy'], channel: Pick<PageChannelConfig, 'enabled' | 'config'>) {
    this.setBusy(work)
    try {
      this.show(await call(workspaceSession.upsertChannelConfig, this.wkpCode, { ...channel, channelType: DINGTALK }))
      // Not awaited, so the save is reported without waiting for the connection.
      void this.askForConnection()
      return true
    } catch (failure) {
      console.error('保存 IM 配置失败:', failure)
      appToast.error(safeWorkspaceBridgeErrorMessage(failure, '当前无法保存 IM 配置，请稍后重试'))
      return false
    } finally {
      this.setBusy(undefined)
    }
  }

  private setBusy(busy: ImSettingsState['busy']) {
    this.set(next => {
      next.busy = busy
    })
  }
}

import type { FilePermissionMode } from '../../../../common/config/permission-modes'
import { DEFAULT_THINKING_LEVEL, type ThinkingLevel } from '../../../../common/config/thinking-levels'
import { settings } from '../../../../common/ipc/channels/system'
import type { WorkspaceContextDetail } from '../../../../common/partners/profile'
import { useAITaskStore } from '../../../conversation/store/task-store'
import { ensureServerManagedLlmConnection } from '../../../shell/account/managed-llm'
import { aiBridge } from '../../../shell/bridge/ai-bridge'
import { getAiApi, getWorkspaceSessionApi } from '../../../shell/bridge/bridge'
import { call } from '../../../shell/bridge/call'
import { failureText } from '../../../shell/feedback/error-text'
import { confirmFullAccessRisk, shouldConfirmFullAccess } from '../../../shell/feedback/full-access-risk'
import { appToast } from '../../../shell/feedback/toast'
import { LiveStore } from '../../../shell/stores/live-store'
import { workSpaceStore } from '../../../shell/stores/workspace-store'
import { resolveWorkspaceChromeUserDataPath } from '../../../shell/workspace-folders'
import { offerChatModels, resolveDefaultChatModel } from '../model/chat-models'
import { clearLastSessionId, readLastSessionId } from '../model/last-session'
import { ShownStores } from './shown-stores'

export interface ChatEntry {
  /** The conversation to open first, in place of the one that was open last. */
  sessionId?: string
  /** The user came for something that begins a conversation of its own, so none is opened. */
  beginsAnew?: boolean
}

export interface PartnerState {
  /** Until it is known which conversation is open and that there is a model. */
  isWaking: boolean
  context: WorkspaceContextDetail | null
  /** The partner's folder, in which the paths of its answers begin. */
  folder: string | undefined
  availableModels: string[]
  selectedModel: string
  thinkingLevel: ThinkingLevel
  filePermissionMode: FilePermissionMode
  localKnowledgeFirst: boolean
}

const shown = new ShownStores<PartnerStore>()

/** The partner itself, and what the next message to it is sent with. */
export class PartnerStore extends LiveStore<PartnerState> {
  constructor(
    private readonly wkpCode: string,
    private readonly entry: ChatEntry = {},
  ) {
    super({
      isWaking: true,
      context: null,
      folder: undefined,
      availableModels: [],
      selectedModel: '',
      thinkingLevel: DEFAULT_THINKING_LEVEL,
      filePermissionMode: 'default',
      localKnowledgeFirst: false,
    })
  }

  protected begin(life: AbortSignal) {
    const { wkpCode } = this
    shown.add(wkpCode, this, life)
    void this.refreshContext()
    void this.loadFolder()
    void this.loadSettings()
    // A new partner gets its workspace with its first conversation.
    const stop = useAITaskStore.subscribe(({ currentTask }, before) => {
      if (!this.state.folder && currentTask && currentTask.id !== before.currentTask?.id) void this.loadFolder()
    })
    life.addEventListener('abort', stop)

    // The cloud may take half a minute to say which models the account has. Stored ones do meanwhile.
    const account = ensureServerManagedLlmConnection({ source: `workspace-bootstrap:${wkpCode}` })
    const stored = this.loadModels()
    const renewed = account.then(({ firstModel }) => this.loadModels(firstModel))
    const models = stored.then(() => (this.state.availableModels.length > 0 ? undefined : renewed))
    const ready = () =>
      this.set(next => {
        next.isWaking = false
      })
    void this.take(Promise.all([this.openFirstConversation(life), models]), ready, error => {
      console.error('加载工作空间会话失败:', error)
      ready()
    })
  }

  async refreshContext(): Promise<void> {
    if (this.hasEnded) return shown.of(this.wkpCode)?.refreshContext()
    await this.takeLatest(
      'context',
      aiBridge.getWorkspaceContext(this.wkpCode),
      ({ workspace }) =>
        this.set(next => {
          next.context = workspace
        }),
      error => console.error('刷新工作空间上下文失败:', error),
    )
  }

  /**
   * The browser profile that holds the partner's logins. It is worked out at each use, since signing in and running must
   * agree on it, and the list of partners may come after the page.
   */
  async findWorkspacePath(): Promise<string> {
    // Without the cloud, the context still knows what was listed last.
    const find = () =>
      workSpaceStore.state.workspaceItems.find(({ wkpCode }) => wkpCode === this.wkpCode) ?? this.state.context
    if (!find()) await workSpaceStore.ensureFresh(true)
    const { workspace_root_path } = await call(settings.get, { type: 'get' })
    return resolveWorkspaceChromeUserDataPath(find()?.ownerDir, workspace_root_path)
  }

  selectModel(model: string) {
    this.set(next => {
      next.selectedModel = model
    })
  }

  setThinkingLevel(level: ThinkingLevel) {
    this.set(next => {
      next.thinkingLevel = level
    })
  }

  setLocalKnowledgeFirst(enabled: boolean) {
    this.set(next => {
      next.localKnowledgeFirst = enabled
    })
  }

  /** Shows the new mode before it is stored, and the old one again when that fails. */
  async handleFilePermissionModeChange(mode: FilePermissionMode) {
    const before = this.state.filePermissionMode
    if (shouldConfirmFullAccess(before, mode) && !(await confirmFullAccessRisk(this.lifeSignal))) return
    this.showFilePermissionMode(mode)
    try {
      await aiBridge.updateWorkspaceSetting(this.wkpCode, 'filePermissionMode', mode)
    } catch (error) {
      this.showFilePermissionMode(before)
      appToast.error(failureText(error, '切换文件范围失败'))
    }
  }

  private showFilePermissionMode(mode: FilePermissionMode) {
    this.set(next => {
      next.filePermissionMode = mode
    })
  }

  private async openFirstConversation(life: AbortSignal) {
    const { wkpCode, entry } = this
    const listed = useAITaskStore.getState().loadTasks(wkpCode)
    if (entry.sessionId) return openConversation(entry.sessionId, wkpCode)
    const last = entry.beginsAnew ? undefined : readLastSessionId(wkpCode)
    if (!last) return
    await listed
    if (life.aborted) return
    const { tasks, error } = useAITaskStore.getState()
    if (tasks.some(({ id }) => id === last)) await openConversation(last, wkpCode)
    // A list that could not be read proves nothing.
    else if (!error) clearLastSessionId(wkpCode)
  }

  private loadModels(firstModel?: string) {
    return this.takeLatest(
      'models',
      getAiApi().getConnectionsWithDefault(),
      connections => {
        const offered = offerChatModels(connections, firstModel)
        this.set(next => {
          next.availableModels = offered.models
          next.selectedModel ||= resolveDefaultChatModel(offered)
        })
      },
      error => console.error('加载模型失败:', error),
    )
  }

  private loadFolder() {
    return this.take(
      getWorkspaceSessionApi().findSessionWorkspace(this.wkpCode),
      workspace =>
        this.set(next => {
          next.folder = workspace?.rootPath
        }),
      error => console.error('读取数字伙伴目录失败:', error),
    )
  }

  private loadSettings() {
    return this.take(
      aiBridge.getWorkspaceSettings(this.wkpCode),
      stored => this.showFilePermissionMode(stored?.filePermissionMode ?? 'default'),
      error => console.error('加载工作空间设置失败:', error),
    )
  }
}

/** Done when the conversation can be shown: one that was open before at once, others when they are read. */
const openConversation = (taskId: string, wkpCode: string): Promise<void> =>
  new Promise(resolve => {
    const stop = useAITaskStore.subscribe(({ currentTask }) => {
      if (currentTask) resolve()
    })
    void useAITaskStore
      .getState()
      .loadTaskById(taskId, wkpCode)
      .finally(() => {
        stop()
        resolve()
      })
  })

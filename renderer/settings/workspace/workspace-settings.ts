import type { FilePermissionMode } from '../../../common/config/permission-modes'
import type { TrustedDirectory, WorkspacePermissionRule } from '../../../common/config/permissions'
import type { WorkspaceSettingsView } from '../../../common/config/workspace-settings'
import { DEFAULT_LOCAL_KNOWLEDGE_SOURCE_SLUG } from '../../../common/digital-humans/tool-scope'
import type { LoadedSource, McpSourceConfig } from '../../../common/sources/source-types'
import { getAiApi, getWorkspaceSessionApi } from '../../shell/bridge/bridge'
import { LiveStore } from '../../shell/stores/live-store'
import { toast } from '../services/notices'
import { reasonOf } from '../services/reason'
import { translate } from '../services/translator'
import { getTrustedDirectoryKey, isFullPath } from './directory-key'

/** What the page calls each setting that it saves. */
const SETTING_NAMES = {
  filePermissionMode: () => '文件访问范围',
  workingDirectory: () => translate('settings.workspace.defaultWorkingDir'),
  trustedDirectories: () => '信任目录',
  localMcpEnabled: () => translate('settings.workspace.localMcpServers'),
  enabledSourceSlugs: () => translate('settings.workspace.defaultSources'),
}

type View = WorkspaceSettingsView
type SettingKey = keyof typeof SETTING_NAMES
type Change<K extends SettingKey> = (current: View[K]) => View[K]

export interface WorkspaceSettingsState {
  /** Absent until a load has succeeded. As stored, with the switches that are being saved already moved. */
  settings?: View
  workspaceId: string
  sources: LoadedSource[]
  loadError?: string
  /** By `ruleKey`. */
  leavingRules: string[]
}

/** A rule's id is its place in the list and ends with the next change; this lasts. */
export const ruleKey = ({ kind, value, method }: WorkspacePermissionRule): string =>
  JSON.stringify([kind, value, method])

/**
 * The settings of one partner's workspace. Changes are made one after the other, each on what the one before it left,
 * and they are carried out, and their failures told, also when the page has been left meanwhile.
 */
export class WorkspaceSettingsStore extends LiveStore<WorkspaceSettingsState> {
  private stored?: View
  /** Changes that show before they are saved. One that fails leaves, and the stored value shows again. */
  private readonly shownAhead = new Set<(settings: View) => View>()
  private lastChange: Promise<unknown> = Promise.resolve()

  constructor(private readonly wkpCode: string) {
    super({ workspaceId: '', sources: [], leavingRules: [] })
  }

  protected begin() {
    void this.load()
  }

  load() {
    this.merge({ loadError: undefined })
    return this.takeLatest(
      'load',
      this.read(),
      ({ settings, ...rest }) => {
        this.merge(rest)
        this.remember(settings)
        this.heal(settings.enabledSourceSlugs, rest.sources)
      },
      error => this.merge({ loadError: reasonOf(error) }),
    )
  }

  setFilePermissionMode(mode: FilePermissionMode) {
    return this.saveShownAhead('filePermissionMode', () => mode)
  }

  setLocalMcpEnabled(enabled: boolean) {
    return this.saveShownAhead('localMcpEnabled', () => enabled)
  }

  setSourceEnabled(slug: string, enabled: boolean) {
    return this.saveShownAhead('enabledSourceSlugs', slugs =>
      enabled ? [...new Set([...slugs, slug])] : slugs.filter(other => other !== slug),
    )
  }

  /** Without a path the workspace goes back to its default. */
  setWorkingDirectory(path?: string) {
    return this.save('workingDirectory', () => path)
  }

  /** A folder that is listed already is replaced. */
  trustDirectory({ path, access }: TrustedDirectory) {
    return this.save('trustedDirectories', list => {
      if (!isFullPath(path)) throw new Error('请输入完整的目录路径（不带引号），或点击“选择目录”')
      const others = list.filter(other => getTrustedDirectoryKey(other.path) !== getTrustedDirectoryKey(path))
      return [...others, { path: path.trim(), access }]
    })
  }

  setDirectoryAccess(changed: TrustedDirectory) {
    return this.save('trustedDirectories', list => list.map(entry => (entry.path === changed.path ? changed : entry)))
  }

  removeDirectory(path: string) {
    return this.save('trustedDirectories', list => list.filter(entry => entry.path !== path))
  }

  async removeRule(rule: WorkspacePermissionRule) {
    const key = ruleKey(rule)
    this.set(next => void next.leavingRules.push(key))
    try {
      await this.inTurn(async () => {
        const { workspaceId } = this.state
        const copies = (await readSettings(workspaceId)).permissionRules.filter(other => ruleKey(other) === key)
        // From the end, so that the places of the others hold.
        for (const { id } of copies.reverse()) await getAiApi().removeWorkspacePermissionRule(workspaceId, id)
        const { permissionRules } = await readSettings(workspaceId)
        this.remember({ ...this.known(), permissionRules })
      })
      toast.success('权限规则已移除')
    } catch (error) {
      toast.error('移除权限规则失败', { description: reasonOf(error) })
    } finally {
      this.merge({ leavingRules: this.state.leavingRules.filter(other => other !== key) })
    }
  }

  /** Rejects when the server could not be created. */
  async addLocalServer(name: string, mcp: Pick<McpSourceConfig, 'command' | 'args' | 'env'>, enable: boolean) {
    const source = await getAiApi().createSource(this.state.workspaceId, {
      name,
      provider: 'local-mcp',
      type: 'mcp',
      enabled: true,
      tagline: `本地 MCP：${mcp.command}`,
      mcp: { transport: 'stdio', ...mcp },
    })
    this.merge({ sources: [...this.sourcesWithout(source.config.slug), source] })
    if (enable) await this.setSourceEnabled(source.config.slug, true)
  }

  async removeLocalServer(slug: string) {
    try {
      await this.inTurn(() => getAiApi().deleteSource(this.state.workspaceId, slug))
    } catch (error) {
      toast.error('移除本地 MCP 失败', { description: reasonOf(error) })
      return
    }
    this.merge({ sources: this.sourcesWithout(slug) })
    if (this.known().enabledSourceSlugs.includes(slug)) await this.setSourceEnabled(slug, false)
    toast.success('本地 MCP 已移除')
  }

  private async read() {
    // A partner has no workspace before its first conversation.
    const { id: workspaceId } = await getWorkspaceSessionApi().ensureSessionWorkspace(this.wkpCode)
    // In this order: a source that is added between the two must not look like one that is gone.
    const settings = await readSettings(workspaceId)
    const sources = await getAiApi().getSources(workspaceId)
    if (!Array.isArray(sources)) throw new Error('无法读取数据源')
    return { workspaceId, settings, sources }
  }

  /** Switches off the sources that no longer exist. The knowledge base is enabled like one, and listed as none. */
  private heal(enabled: readonly string[], sources: readonly LoadedSource[]) {
    const existing = new Set([DEFAULT_LOCAL_KNOWLEDGE_SOURCE_SLUG, ...sources.map(({ config }) => config.slug)])
    const gone = enabled.filter(slug => !existing.has(slug))
    if (gone.length === 0) return
    // Nobody has asked for it, and the next load tries again.
    this.write('enabledSourceSlugs', slugs => slugs.filter(slug => !gone.includes(slug))).catch(() => {})
  }

  private async saveShownAhead<K extends SettingKey>(key: K, change: Change<K>) {
    const ahead = (settings: View): View => ({ ...settings, [key]: change(settings[key]) })
    this.shownAhead.add(ahead)
    this.show()
    await this.save(key, change)
    this.shownAhead.delete(ahead)
    this.show()
  }

  /** Answers whether it is stored, and tells the user when it is not. */
  private async save<K extends SettingKey>(key: K, change: Change<K>): Promise<boolean> {
    try {
      await this.write(key, change)
      return true
    } catch (error) {
      const message = translate('settings.workspace.failedToSave', { setting: SETTING_NAMES[key]() })
      toast.error(message, { description: reasonOf(error) })
      return false
    }
  }

  private write<K extends SettingKey>(key: K, change: Change<K>): Promise<void> {
    return this.inTurn(async () => {
      const { workspaceId } = this.state
      // Agents and the knowledge base enable sources too, also while this page is open.
      const current = key === 'enabledSourceSlugs' ? await readSettings(workspaceId) : this.known()
      const value = change(current[key])
      await getAiApi().updateWorkspaceSetting(workspaceId, key, value)
      this.remember({ ...this.known(), [key]: value })
      if (key !== 'trustedDirectories') return
      // Two spellings of one folder are stored as one entry, and must not stand as two rows.
      const saved = await readSettings(workspaceId).catch(() => this.known())
      this.remember({ ...this.known(), trustedDirectories: saved.trustedDirectories })
    })
  }

  private inTurn(work: () => Promise<void>): Promise<void> {
    const done = this.lastChange.then(work)
    this.lastChange = done.catch(() => {})
    return done
  }

  private known(): View {
    if (!this.stored) throw new Error('设置尚未加载')
    return this.stored
  }

  private remember(stored: View) {
    this.stored = stored
    this.show()
  }

  private show() {
    this.merge({ settings: this.stored && [...this.shownAhead].reduce((view, ahead) => ahead(view), this.stored) })
  }

  private sourcesWithout(slug: string) {
    return this.state.sources.filter(({ config }) => config.slug !== slug)
  }

  private merge(change: Partial<WorkspaceSettingsState>) {
    this.set(next => void Object.assign(next, change))
  }
}

async function readSettings(workspaceId: string): Promise<View> {
  const settings = await getAiApi().getWorkspaceSettings(workspaceId)
  if (!settings) throw new Error('找不到此 Workspace 的配置')
  return settings
}

/** What each card of the page is given. */
export interface CardProps {
  store: WorkspaceSettingsStore
  settings: View
}

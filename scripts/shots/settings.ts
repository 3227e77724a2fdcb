// The states of the settings area.
import type { BashSandboxStatus, GitBashHealth, WorkspacePermissionRule } from '../../common/config/permissions'
import type { WorkspaceSettingsView } from '../../common/config/workspace-settings'
import { ai } from '../../common/ipc/channels/ai'
import { desktopSettings } from '../../common/ipc/channels/desktop-settings'
import { answer, refuse } from './fake-program'
import { goTo, type State, type Step, seen } from './state'

/**
 * One long path with Latin and Chinese parts. MUCH_USED puts it in the working directory, a
 * trusted directory, a write rule, a tagline and a command argument, so its pictures show how each
 * of these copes with long text.
 */
const LONG_PATH =
  '/home/linxiaoyu/Documents/华东大区/第三季度重点客户回访与合同续签/进度跟踪以及逾期应收账款每周催收提醒/最终修订确认稿'
/**
 * The id is built from the kind alone: `allowedBashPattern` becomes `allowedBashPattern:0`. Two
 * rules of one kind in the same list would share an id, so MUCH_USED takes each kind once.
 */
const rule = (kind: WorkspacePermissionRule['kind'], value: string, method?: string) => ({
  id: `${kind}:0`,
  kind,
  value,
  method,
})
/**
 * The name doubles as the slug, so an entry of `enabledSourceSlugs` has to repeat the name. In
 * MUCH_USED that turns on 'github' and '文件系统' and leaves '工单系统' off.
 */
const source = (name: string, tagline: string, mcp?: object) => ({
  config: { slug: name, name, tagline, type: 'mcp', mcp },
})

const sandbox = (status: BashSandboxStatus['status'], reason: string): BashSandboxStatus => ({
  status,
  reason,
  backend: 'none',
  platform: 'linux',
})
const gitBash = (status: GitBashHealth['status'], reason = ''): GitBashHealth => ({
  status,
  reason,
  platform: 'win32',
  path: null,
})

/**
 * The quiet workspace on which `answersOf` lays the differences of a state. The merge is shallow:
 * a state that gives `sandboxStatus` replaces the whole object, which is why `sandbox` and
 * `gitBash` build complete ones.
 */
const SETTINGS: WorkspaceSettingsView = {
  name: '我的数字伙伴',
  filePermissionMode: 'default',
  trustedDirectories: [],
  localMcpEnabled: true,
  enabledSourceSlugs: [],
  sandboxStatus: sandbox('enforced', '命令在系统沙盒中运行。'),
  gitBashStatus: gitBash('not-required'),
  managedSandboxStatus: { locked: false, allowedDomains: [], reason: '' },
  permissionRules: [],
}

const MUCH_USED: Shown = {
  settings: {
    workingDirectory: LONG_PATH,
    trustedDirectories: [
      { path: '/opt/proj', access: 'read' },
      { path: LONG_PATH, access: 'read-write' },
    ],
    enabledSourceSlugs: ['github', '文件系统'],
    permissionRules: [
      rule('allowedBashPattern', '^npm run build$'),
      rule('allowedMcpPattern', '^mcp__github__create_issue$'),
      rule('allowedWritePath', `${LONG_PATH}/周报.md`),
      rule('allowedApiEndpoint', '^/v1/tickets$', 'POST'),
    ],
  },
  sources: [
    source('github', '读取和创建 issue'),
    source('工单系统', LONG_PATH),
    source('文件系统', '', { transport: 'stdio', command: 'npx', args: ['-y', 'server-filesystem', LONG_PATH] }),
  ],
}

/**
 * What sets a state apart from the quiet workspace. Settings left out come from SETTINGS, and
 * sources left out are an empty list.
 */
interface Shown {
  settings?: Partial<WorkspaceSettingsView>
  sources?: ReturnType<typeof source>[]
}

/**
 * Turns the differences into the program's answers. The write paths are taken from the trusted
 * directories, so the two pages agree: none by default, two for MUCH_USED.
 */
const answersOf = ({ settings, sources = [] }: Shown) => {
  const all = { ...SETTINGS, ...settings }
  const rules = {
    allowedBashPatterns: [{ pattern: '^\\s*(pwd|ls|cat|head|tail|wc)(\\s+.*)?$', comment: '基础只读文件查看命令' }],
    allowedApiEndpoints: [{ method: 'GET', path: '.*' }],
    allowedWritePaths: all.trustedDirectories.map(({ path }) => path),
  }
  // 'WebFetch' stands in the workspace's own config and not in the default one. The permissions
  // state waits for that word, so its picture is taken once the workspace's answer is on the page.
  return [
    answer(ai.getWorkspaceSettings, all),
    answer(ai.getSources, sources),
    answer(ai.readWorkspaceImage, null),
    answer(desktopSettings.getNetworkProxySettings, { enabled: true, httpProxy: 'socks5://127.0.0.1:1080' }),
    answer(desktopSettings.getDefaultPermissionsConfig, { config: rules }),
    answer(desktopSettings.getWorkspacePermissionsConfig, { ...rules, blockedTools: ['WebFetch'] }),
  ]
}

/** `text` is one of the finished page. */
const state = (section: RegExp, text: string, answers = answersOf({}), then?: Step): State => ({
  program: { answers },
  // The order matters: the section button exists after the settings page has opened, and `then`
  // may use controls that appear with the loaded section, so it runs after `text` is seen.
  async open(page) {
    await goTo('/ai-settings')(page)
    await page.getByRole('navigation', { name: '设置' }).getByRole('button', { name: section }).click()
    await seen(text)(page)
    await then?.(page)
  },
})

const workspace = (shown: Shown, then?: Step) => state(/^Workspace/, '文件访问范围', answersOf(shown), then)

/**
 * The third argument of 'settings-app' is `undefined` so that the default answers apply while a
 * last step is still given. 'settings-workspace-failed' names `getWorkspaceSettings` twice and
 * counts on the later refusal taking the place of the answer.
 */
export const SETTINGS_STATES: Record<string, State> = {
  'settings-app': state(/^应用/, 'HTTPS 代理', undefined, async page => {
    await page.getByRole('textbox', { name: 'HTTPS 代理' }).fill('ftp://x')
    await page.getByRole('button', { name: '保存' }).click()
  }),
  'settings-stub': state(/^外观/, '尚未完全迁移'),
  'settings-permissions': state(/^权限/, 'WebFetch', answersOf(MUCH_USED)),
  'settings-workspace': { ...workspace(MUCH_USED), tall: true, clip: '[aria-label="Workspace 设置"] > div' },
  'settings-workspace-degraded': workspace(
    {
      settings: {
        filePermissionMode: 'full-access',
        sandboxStatus: sandbox('degraded', '未找到 bubblewrap，命令只受应用内检查的保护。'),
        managedSandboxStatus: { locked: true, allowedDomains: ['example.com', '*.example.org'], reason: '仅可访问：' },
      },
    },
    page => page.getByRole('combobox', { name: '文件访问范围' }).click(),
  ),
  'settings-workspace-unavailable': workspace({
    settings: {
      sandboxStatus: sandbox('unavailable', '此系统没有可用的沙盒。'),
      gitBashStatus: gitBash('missing', '未找到 Git Bash，无法运行命令。'),
    },
  }),
  'settings-workspace-failed': state(/^Workspace/, '加载失败', [
    ...answersOf({}),
    refuse(ai.getWorkspaceSettings, '数据库正忙，请稍后再试'),
  ]),
}

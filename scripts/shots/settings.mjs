// The states of the settings area that `npm run shots` makes pictures of.

const LONG_PATH =
  '/home/linxiaoyu/Documents/华东大区/第三季度重点客户回访与合同续签/进度跟踪以及逾期应收账款每周催收提醒/最终修订确认稿'
/**
 * The id always ends in 0, so a list may hold only one rule of each kind, as the four in MUCH_USED
 * do. The method is left undefined except for the API endpoint.
 */
const rule = (kind, value, method) => ({ id: `${kind}:0`, kind, value, method })
const source = (name, tagline, mcp) => ({ config: { slug: name, name, tagline, type: 'mcp', mcp } })

/**
 * A state's settings are laid over these one level deep: giving sandboxStatus replaces the whole
 * object, so its status and reason must be given together.
 */
const SETTINGS = {
  name: '我的数字伙伴',
  filePermissionMode: 'default',
  trustedDirectories: [],
  localMcpEnabled: true,
  enabledSourceSlugs: [],
  sandboxStatus: { status: 'enforced', reason: '命令在系统沙盒中运行。' },
  gitBashStatus: { status: 'not-required' },
  managedSandboxStatus: { locked: false, allowedDomains: [], reason: '' },
  permissionRules: [],
}

const MUCH_USED = {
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

/** Runs in the page. */
function installSettings({ settings, sources = [], failure }) {
  // With a failure set, each method made here rejects with that message instead of returning its
  // value.
  const answer = value => async () => (failure ? Promise.reject(new Error(failure)) : value)
  // Not made with answer, so the workspace is still found in the failed state and the error comes
  // from loading its contents.
  window.workspaceSessionApi = {
    findSessionWorkspace: async id => ({ id }),
    ensureSessionWorkspace: async id => ({ id }),
  }
  Object.assign(window.aiApi, {
    getWorkspaceSettings: answer(settings),
    getSources: answer(sources),
    readWorkspaceImage: answer(null),
  })
  // The write paths follow the state's trusted directories, so trustedDirectories must be an
  // array; SETTINGS supplies an empty one.
  const rules = {
    allowedBashPatterns: [{ pattern: '^\\s*(pwd|ls|cat|head|tail|wc)(\\s+.*)?$', comment: '基础只读文件查看命令' }],
    allowedApiEndpoints: [{ method: 'GET', path: '.*' }],
    allowedWritePaths: settings.trustedDirectories.map(({ path }) => path),
  }
  window.desktopSettingsApi = {
    getRuntimeEnvironment: () => 'desktop',
    getNetworkProxySettings: answer({ enabled: true, httpProxy: 'socks5://127.0.0.1:1080' }),
    getDefaultPermissionsConfig: answer({ config: rules }),
    getWorkspacePermissionsConfig: answer({ ...rules, blockedTools: ['WebFetch'] }),
    // Subscribing returns a function that does nothing, for the page to call when it unsubscribes.
    onDefaultPermissionsChanged: () => () => {},
  }
}

/** `shown` is a text of the finished page. */
const state = (section, shown, { settings, ...answers } = {}, then) => ({
  program: { inPage: [installSettings, { settings: { ...SETTINGS, ...settings }, ...answers }] },
  ready: page => page.getByRole('navigation', { name: '主导航' }).waitFor(),
  async open(page) {
    // Changing only the hash moves to the settings without reloading, so the methods installed in
    // the page stay in place.
    await page.evaluate(`location.hash = '#/ai-settings'`)
    await page.getByRole('navigation', { name: '设置' }).getByRole('button', { name: section }).click()
    // Must be a text that appears only when loading is over. WebFetch, for example, comes from the
    // answered workspace permissions and proves that they arrived.
    await page.getByText(shown).first().waitFor()
    await then?.(page)
  },
})

/**
 * Waits for a label of the loaded form. The failed state calls state directly, since it has to
 * wait for the error text.
 */
const workspace = (answers, then) => state(/^Workspace/, '文件访问范围', answers, then)

export const SETTINGS_STATES = {
  'settings-app': state(/^应用/, 'HTTPS 代理', {}, async page => {
    // The answered proxy settings have no HTTPS value, so this is the field's only content when it
    // is saved.
    await page.getByRole('textbox', { name: 'HTTPS 代理' }).fill('ftp://x')
    await page.getByRole('button', { name: '保存' }).click()
  }),
  'settings-stub': state(/^外观/, '尚未完全迁移'),
  'settings-permissions': state(/^权限/, 'WebFetch', MUCH_USED),
  'settings-workspace': { ...workspace(MUCH_USED), tall: true, clip: '[aria-label="Workspace 设置"] > div' },
  'settings-workspace-degraded': workspace(
    {
      settings: {
        filePermissionMode: 'full-access',
        sandboxStatus: { status: 'degraded', reason: '未找到 bubblewrap，命令只受应用内检查的保护。' },
        managedSandboxStatus: { locked: true, allowedDomains: ['example.com', '*.example.org'], reason: '仅可访问：' },
      },
    },
    page => page.getByRole('combobox', { name: '文件访问范围' }).click(),
  ),
  'settings-workspace-unavailable': workspace({
    settings: {
      sandboxStatus: { status: 'unavailable', reason: '此系统没有可用的沙盒。' },
      gitBashStatus: { status: 'missing', reason: '未找到 Git Bash，无法运行命令。' },
    },
  }),
  'settings-workspace-failed': state(/^Workspace/, '加载失败', { failure: '数据库正忙，请稍后再试' }),
}

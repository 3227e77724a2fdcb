// Stands in for the main process and the cloud while pictures of the pages are made. It answers with what `answers`
// and `replies` say, so each state can be reached in a moment.

const CHROME = {
  installed: true,
  executablePath: '/usr/bin/chromium',
  version: '156.0.7012.44',
  downloadUrl: 'https://www.google.cn/chrome/',
}

/**
 * Used for both `auth:get-profile` and `/user/info`, so the program and the cloud agree on who is
 * signed in.
 */
const profile = {
  id: 7,
  nickname: '林晓雨',
  email: 'lin.xiaoyu@example.com',
  avatar: '',
  token: 'token',
  clientId: 'c',
}

const settings = {
  exit_show_toast: true,
  minimize_to_tray: true,
  workspace_root_path: '/home/linxiaoyu/Documents/Korvane/workspaces',
  data_dir: '/home/linxiaoyu/.korvane/runtime/app-data',
}

const ANSWERS = {
  'auth:get-profile': profile,
  'main-has-tray': true,
  'settings-operation': settings,
  'settings:get-browser-env': CHROME,
  'updater:get-current-version': '1.0.0',
  'run-queue:get-all': { success: true, queues: [] },
  'playwright:get-running-instances': [],
  'playwright:stop-actuator': { status: 'success' },
  'workspace-cache:sync-workspaces': { success: true },
  'workspace-cache:sync-app-instances': { success: true },
}

/**
 * The envelope of a cloud reply. `refused` replies differ from it in `code`, not in HTTP status.
 */
const success = result => ({ code: 'success', msg: '', result })
const partner = { wkpCode: 'w1', code: 'w1', wkpName: '我的数字伙伴', ownerDir: 'w1', appInstanceList: [] }

/**
 * Keys are paths without the `/cloud` prefix, so a request for `/cloud/app/list` finds
 * `/app/list`. Query strings play no part, because only the pathname is looked up.
 */
const REPLIES = {
  '/user/info': success(profile),
  '/user/message': success(null),
  '/dh/instance/list': success({ data: [partner], totalCount: 1 }),
  '/app/list': success({ data: [], totalCount: 0 }),
}

/** Call it before the page is opened. An answer of "never" leaves the question open; `null` as a reply breaks the line. */
export async function installFakeProgram(page, { answers = {}, replies = {}, installation = {}, inPage } = {}) {
  await page.route(
    url => url.pathname.startsWith('/cloud/'),
    route => {
      const path = new URL(route.request().url()).pathname.replace('/cloud', '')
      // A state's own replies are spread last and win over the shared ones. A path that neither
      // names gives undefined, which is aborted just like `null`.
      const reply = { ...REPLIES, ...replies }[path]
      // Returning without fulfilling or aborting keeps the request pending, which holds the page
      // in its loading state.
      if (reply === 'never') return
      return reply ? route.fulfill({ json: reply }) : route.abort()
    },
  )
  // Playwright serialises this argument to carry it into the page, so answers must be plain data;
  // a function among them would not work.
  await page.addInitScript(installBridge, { answers: { ...ANSWERS, ...answers }, installation })
  // `inPage` is a pair: a function to run in the page and its one argument.
  if (inPage) await page.addInitScript(...inPage)
}

/** Sends a push of the main process. */
export const push = (page, channel, ...args) =>
  page.evaluate(([channel, args]) => window.fakePush(channel, ...args), [channel, args])

/** Runs in the page. */
function installBridge({ answers, installation }) {
  const listeners = new Map()
  const on = (channel, listener) => {
    // Subscribing builds a new array instead of changing the old one, so a push that is already
    // looping over its listeners is not disturbed.
    listeners.set(channel, [...(listeners.get(channel) ?? []), listener])
    return () =>
      listeners.set(
        channel,
        listeners.get(channel)?.filter(other => other !== listener),
      )
  }
  // Looks at the channel alone and ignores further arguments. A channel without an answer resolves
  // to undefined rather than failing.
  const invoke = async channel => {
    const answer = answers[channel]
    return answer === 'never' ? new Promise(() => {}) : answer
  }
  Object.assign(window, {
    fakePush: (channel, ...args) => {
      // The empty object takes the place of the event that listeners expect before the pushed
      // arguments.
      for (const listener of listeners.get(channel) ?? []) listener({}, ...args)
    },
    installationSettings: {
      cloudApiUrl: `${location.origin}/cloud`,
      accountKey: '0123456789abcdef0123456789abcdef',
      accountIv: '0123456789abcdef',
      partnerIconUrls: [],
      appIconUrls: [],
      chromeDownloadUrl: 'https://www.google.cn/chrome/',
      storeDownloadSign: '',
      framelessWindow: false,
      ...installation,
    },
    genericChannelBridge: { on, invoke },
    shellToolkitBridge: { process: { platform: 'linux' }, log() {}, channel: { on, invoke } },
    api: { openExternal: async () => {} },
    aiApi: { ensureManagedLlmConnection: async () => ({ configured: true, modelCount: 1 }) },
  })
}

// Stands in for main process and cloud behind the pages, so that each state can be reached in a moment. The pages meet it
// through their real bridge, and its answers are checked against the rows of channels and cloud calls.
import { readFileSync } from 'node:fs'
import type { Page, WebSocketRoute } from 'playwright-core'
import { currentUser, sendCode } from '../../common/cloud/account'
import { appList } from '../../common/cloud/apps'
import type { Endpoint } from '../../common/cloud/endpoint'
import { partnerList } from '../../common/cloud/partners'
import { errorText } from '../../common/error-text'
import type { InstallationSettings } from '../../common/installation-settings'
import { ai } from '../../common/ipc/channels/ai'
import { runQueue, scheduledTask, schemas } from '../../common/ipc/channels/apps'
import { auth, rememberedPassword } from '../../common/ipc/channels/auth'
import { digitalHumanTemplate } from '../../common/ipc/channels/digital-human'
import { runnableAgent, workspaceSession } from '../../common/ipc/channels/partners'
import {
  browserEnvironment,
  mainWindow,
  playwright,
  settings,
  updater,
  utility,
  workspaceFolders,
} from '../../common/ipc/channels/system'
import type { Args, Push, Request } from '../../common/ipc/contract'
import { isRecord } from '../../common/is-record'
import type { PageStart, ToPage, ToShell } from '../../platform/desktop-shell/page-messages'
import { decode, encode } from '../../platform/desktop-shell/wire'

// biome-ignore lint/suspicious/noExplicitAny: inference over every row needs open type parameters.
type Any = any
/**
 * Anything a page can ask: a request over a channel or a call to the cloud. Both carry their
 * result type, which the helpers below check answers against.
 */
type Row = Request<Any, Any> | Endpoint<Any, Any>
type ResultOf<R> = R extends Endpoint<Any, infer T> ? T : R extends Request<Any, infer T> ? T : never

/**
 * Plain `keyof` on a union gives only the keys its members share. Distributing over the members
 * gives them all: for `{ a: 1 } | { b: 2 }` this is `'a' | 'b'`, not `never`.
 */
type KeyOf<T> = T extends unknown ? keyof T : never
/**
 * The type of field K, joined over the union members that have it. Members without K add `never`,
 * which vanishes from the union.
 */
type FieldOf<T, K> = T extends unknown ? (K extends keyof T ? T[K] : never) : never
/**
 * Widens literals, because a fixture held in a constant has plain `string` fields. A result field
 * typed `'success' | 'error'` thus accepts any string, so a misspelt value is not caught here.
 */
type Loose<T> = T extends string ? string : T extends number ? number : T

/** A value with the fields that a state shows. One that T doesn't know doesn't compile. */
type Part<V, T> = unknown extends T
  ? V
  : V extends Uint8Array | undefined
    ? V
    : V extends object
      ? { [K in keyof V]: K extends KeyOf<T> ? Part<V[K], FieldOf<T, K>> : never }
      : Loose<T>

/**
 * One row's answer. `give` may return a value or a promise, since `ask` returns it from an async
 * function; a throw or a rejection reaches the page as a failure.
 */
export interface Answer {
  key: string
  give(...args: Any[]): unknown
}

export interface FakeProgram {
  /** Before those that all states share. */
  answers?: Answer[]
  installation?: Partial<InstallationSettings>
  /** What the page has kept in its local storage. */
  kept?: Record<string, string>
}

/**
 * The key under which `ask` looks an answer up: the path for a cloud call, `channel type` for a
 * channel that several operations share, otherwise the channel alone. Change it together with the
 * `question` built in `ask`, or answers are no longer found.
 */
const keyOf = (row: Row) => ('path' in row ? row.path : 'type' in row ? `${row.channel} ${row.type}` : row.channel)

/**
 * V is inferred from the value and then intersected with `Part`, so an unknown field turns into
 * `never` and fails to compile. Fields left out are not reported, which lets a state give only
 * what it shows.
 */
export const answer = <R extends Row, V>(row: R, value: V & Part<V, ResultOf<R>>): Answer => ({
  key: keyOf(row),
  // The same value is handed out on repeated questions; it is not built anew.
  give: () => value,
})
/**
 * For answers that depend on what was asked. It takes channel rows only, because cloud calls reach
 * `ask` with their path and no arguments.
 */
export const answerBy = <R extends Request<Any, Any>, V>(
  row: R,
  give: (...args: Args<R>) => V & Part<V, ResultOf<R>>,
): Answer => ({ key: keyOf(row), give })
export const refuse = (row: Row, reason: string): Answer => ({
  key: keyOf(row),
  // The rejection is made when the question comes, not when the state is declared; made earlier,
  // it would count as unhandled in states that never ask. The reason reaches the page as a failure
  // message on a channel, or as `msg` beside the code `busy` from the cloud.
  give: () => Promise.reject(new Error(reason)),
})
/** Leaves the question open. */
export const hold = (row: Row): Answer => ({ key: keyOf(row), give: () => new Promise(() => {}) })

const profile = {
  id: 7,
  nickname: '林晓雨',
  email: 'lin.xiaoyu@example.com',
  avatar: '',
  token: 'token',
  clientId: 'c',
}
const workspace = { id: 'w1', rootPath: '/home/linxiaoyu/Korvane/w1' }

/**
 * What the states have in common. An entry with the same key in a state's own `answers` replaces
 * the one here as a whole; their fields are not merged.
 */
const ANSWERS = [
  answer(auth.getProfile, profile),
  answer(auth.setProfile, {}),
  answer(auth.verified, undefined),
  answer(rememberedPassword.read, null),
  answer(mainWindow.hasTray, true),
  answer(settings.get, {
    exit_show_toast: true,
    minimize_to_tray: true,
    workspace_root_path: '/home/linxiaoyu/Documents/Korvane/workspaces',
    data_dir: '/home/linxiaoyu/.korvane/runtime/app-data',
  }),
  answer(browserEnvironment.get, {
    installed: true,
    executablePath: '/usr/bin/chromium',
    version: '156.0.7012.44',
    downloadUrl: 'https://www.google.cn/chrome/',
  }),
  answer(updater.getCurrentVersion, '1.0.0'),
  answer(updater.check, undefined),
  answerBy(utility.encrypt, value => String(value)),
  answerBy(utility.decrypt, text => text),
  answer(schemas['check-updates'], { success: true, data: [] }),
  answer(schemas['needs-update'], { success: true, needsUpdate: false }),
  answer(schemas.get, { success: true, data: {} }),
  answer(runQueue.getAll, { success: true, queues: [] }),
  answer(playwright.getRunningInstances, []),
  answer(playwright.stopActuator, { status: 'success' }),
  answer(workspaceFolders.syncWorkspaces, { success: true }),
  answer(workspaceFolders.syncAppInstances, { success: true }),
  answer(scheduledTask.list, { success: true, data: [], totalCount: 0, hasNextPage: false }),
  answer(ai.ensureManagedLlmConnection, { configured: true, modelCount: 1 }),
  answer(ai.getSessionsPage, { items: [] }),
  answer(ai.getSources, []),
  answer(workspaceSession.findSessionWorkspace, workspace),
  answer(workspaceSession.ensureSessionWorkspace, workspace),
  answer(workspaceSession.get, { channelConfigs: [] }),
  answer(digitalHumanTemplate.getBuilderSnapshot, { assets: { skills: [], enabledSkillSlugs: [] } }),
  answer(runnableAgent.listAgents, []),
  answer(currentUser, profile),
  answer(sendCode, null),
  answer(partnerList, {
    data: [{ wkpCode: 'w1', code: 'w1', wkpName: '我的数字伙伴', ownerDir: 'w1', appInstanceList: [] }],
    totalCount: 1,
  }),
  answer(appList, { data: [], totalCount: 0 }),
]

/**
 * The open socket of a page, kept so that `push` can reach it from outside `installFakeProgram`.
 * Weak keys let a closed page be collected.
 */
const lines = new WeakMap<Page, WebSocketRoute>()
/**
 * Without a socket this does nothing and raises no error, so a push sent before the bridge has
 * connected is lost.
 */
const tell = (line: WebSocketRoute | undefined, message: ToPage) => {
  const packed = encode(message)
  // `encode` yields text or bytes, and Playwright's `send` takes a string or a Buffer, so bytes
  // are wrapped first.
  line?.send(typeof packed === 'string' ? packed : Buffer.from(packed))
}

/** Sends a push of the main process. */
export const push = async <A extends unknown[], V extends unknown[]>(
  page: Page,
  { channel }: Push<A>,
  ...args: V & Part<V, A>
) => tell(lines.get(page), { type: 'push', channel, args })

/** Call it before the page is opened. It needs the built bridge, and tells what nobody has answered. */
export async function installFakeProgram(page: Page, origin: string, program: FakeProgram = {}) {
  // Returned to the caller while still empty and filled as the page asks. Read it after the state
  // has been reached, not right after installing.
  const unanswered = new Set<string>()
  // With equal keys the later Map entry wins, so the state's answers must come after the shared
  // ones.
  const answers = new Map([...ANSWERS, ...(program.answers ?? [])].map(answer => [answer.key, answer]))
  const ask = async (key: string, ...args: unknown[]) => {
    const [operation] = args
    // Operations on a shared channel are told apart by the `type` of their first argument: channel
    // `x` asked with `{ type: 'list' }` becomes `x list`. If no answer has that key, the bare
    // channel is tried, which also serves requests whose payload merely happens to have a `type`.
    const question = isRecord(operation) && operation.type ? `${key} ${operation.type}` : key
    const answer = answers.get(question) ?? answers.get(key)
    if (answer) return answer.give(...args)
    unanswered.add(question)
    throw new Error(`This state has no answer for "${question}".`)
  }

  // No connection to a server is made, so this handler is the whole other end of the socket. It
  // must be in place before the page loads, since routing does not affect sockets that are already
  // open.
  await page.routeWebSocket(/\/\?key=/, line => {
    // A reload opens a new socket, which replaces the old one as the target of pushes.
    lines.set(page, line)
    line.onMessage(async message => {
      // Only the bridge script writes to this socket.
      const request = decode(message) as ToShell
      // Without an id there is nothing to match a reply to, so such messages are dropped, as are
      // those of other types.
      if (request.type !== 'ask' || request.id === undefined) return
      const { id, channel, args } = request
      // Success and failure both become a message with the id of the question. For a held answer
      // neither handler runs, so nothing is sent and the page keeps waiting.
      const reply = await ask(channel, ...args).then(
        value => ({ type: 'answer', id, value }) as const,
        error => ({ type: 'failure', id, message: errorText(error) }) as const,
      )
      tell(line, reply)
    })
  })
  // The same `ask` serves the cloud, keyed by path: `/cloud/app/list` becomes `/app/list`. Errors
  // are still fulfilled as JSON with a code other than `success`, so the page sees a refusal and
  // not a broken connection.
  await page.route(`${origin}/cloud/**`, async route => {
    const path = new URL(route.request().url()).pathname.replace('/cloud', '')
    const reply = await ask(path).then(
      result => ({ code: 'success', msg: '', result }),
      error => ({ code: 'busy', msg: errorText(error) }),
    )
    await route.fulfill({ json: reply })
  })

  const installationSettings: InstallationSettings = {
    cloudApiUrl: `${origin}/cloud`,
    accountKey: '0123456789abcdef0123456789abcdef',
    accountIv: '0123456789abcdef',
    partnerIconUrls: [],
    appIconUrls: [],
    chromeDownloadUrl: 'https://www.google.cn/chrome/',
    storeDownloadSign: '',
    framelessWindow: false,
    ...program.installation,
  }
  const start: PageStart = { key: 'fake', address: origin, platform: 'linux', data: { installationSettings } }
  // Read from the build output, so this throws when the bridge has not been built, and pictures
  // show the last build rather than the current source.
  const bridge = readFileSync(new URL('../../dist/bridge/index.js', import.meta.url), 'utf8')
  // Init scripts run in frames too and again on each navigation, hence the check for the top
  // window and the own origin. Storage is emptied and refilled before the bridge starts, so a
  // reload also begins from `kept`. The bridge source is wrapped in a function to give it
  // `shellStart` as a parameter; the line break after it keeps a trailing line comment from
  // swallowing the closing brace.
  await page.addInitScript(`if (self === top && location.origin === ${JSON.stringify(origin)}) {
    localStorage.clear();
    Object.assign(localStorage, ${JSON.stringify(program.kept ?? {})});
    (shellStart => {\n${bridge}\n})(${JSON.stringify(start)})
  }`)
  return unanswered
}

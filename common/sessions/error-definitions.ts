/** Something the user can do about a failure. */
export interface ErrorAction {
  /** One lower-case letter. */
  key: string
  /**
   * The wording may differ while the behaviour stays the same: `root_refused` labels its button
   * for switching the permission mode but keeps the key, command and action of `SETTINGS`.
   */
  label: string
  /**
   * In the rows below a command comes together with the action `settings`; retrying and signing in
   * have an action alone.
   */
  command?: '/settings' | '/workspace'
  /**
   * A row that offers `retry` also has `canRetry` set to true. The reverse doesn't hold:
   * `broken_installation` can be retried but offers no button, as its message asks for a restart
   * first.
   */
  action?: 'retry' | 'settings' | 'reauth'
}

/**
 * One row of the table, whose keys also form `ErrorCode`, so adding or renaming a row changes that
 * type everywhere. The type doesn't tie `actions`, `canRetry` and `retryDelayMs` to each other;
 * whoever edits a row has to keep them in agreement with each other and with the advice in
 * `message`.
 */
export interface ErrorDefinition {
  /**
   * Short heading that has to tell similar failures apart: `provider_error` and
   * `service_unavailable` share the same message word for word and differ for a reader only here.
   */
  title: string
  /** What happened and what the user can do about it, in whole sentences. */
  message: string
  /**
   * Required but possibly empty, so code can loop over it without a check. It is empty where the
   * user has to change the content, as in `request_too_large`, and no button could do that.
   */
  actions: ErrorAction[]
  /** Whether the same request can succeed when it is sent again. */
  canRetry: boolean
  /**
   * Milliseconds, so 5000 for `rate_limited` means five seconds. It is set only in rows with
   * `canRetry` true, but its absence doesn't forbid a retry: `model_silent` and `empty_answer` can
   * be retried and name no delay.
   */
  retryDelayMs?: number
}

/**
 * The rows hold this very object, not copies of it. Changing a field at run time would change the
 * button of every row that lists it.
 */
const RETRY: ErrorAction = { key: 'r', label: '重试', action: 'retry' }
/**
 * `root_refused` spells out its own variant instead of using this constant, so a change to the
 * command or action here has to be repeated there.
 */
const SETTINGS: ErrorAction = { key: 's', label: '检查设置', command: '/settings', action: 'settings' }
/**
 * Mostly paired with `canRetry: false`, since the same request would fail again until the user has
 * signed in. `invalid_credentials` is the exception: there the models may simply not have arrived
 * yet, so it offers a retry as well.
 */
const SIGN_IN: ErrorAction = { key: 'r', label: '重新登录', action: 'reauth' }

/**
 * Returns its argument unchanged; its use lies in the types. `Code` is inferred from the keys, so
 * each row is checked against `ErrorDefinition` while `ErrorCode` stays a union of the exact
 * names. Annotating the table as `Record<string, ErrorDefinition>` would widen that union to any
 * string and let misspelt codes compile. Rows come out as plain `ErrorDefinition`, so
 * `retryDelayMs` can be read on any of them, even where it is absent. `Readonly` stops rows from
 * being replaced at compile time, but it doesn't reach into them or freeze anything.
 */
const define = <Code extends string>(rows: Record<Code, ErrorDefinition>): Readonly<Record<Code, ErrorDefinition>> =>
  rows

/**
 * Every kind of failure that can end an answer, as people read it: on the page, in the chat of a robot, in the details
 * of a run and in a schedule's log.
 */
export const ERROR_DEFINITIONS = define({
  invalid_api_key: {
    title: '密钥无效',
    message: '模型服务不接受当前的密钥。请退出登录后重新登录，然后再发一次。',
    actions: [SIGN_IN],
    canRetry: false,
  },
  invalid_credentials: {
    title: '还没有模型',
    message: '账户自带的模型还没有取到，消息没有发出。请检查网络，然后再发一次；如果一直这样，请退出登录后重新登录。',
    actions: [RETRY, SIGN_IN],
    canRetry: true,
  },
  expired_oauth_token: {
    title: '登录已失效',
    message: '登录或密钥已失效。请退出登录后重新登录，然后再发一次。',
    actions: [SIGN_IN],
    canRetry: false,
  },
  token_expired: {
    title: '登录已过期',
    message: '登录已过期，请重新登录。',
    actions: [SIGN_IN],
    canRetry: false,
  },
  access_denied: {
    title: '没有访问权限',
    message:
      '模型服务拒绝了访问：当前的账户、网络所在的地区或这个模型没有获得许可。请换一个模型，或联系模型服务的提供方。',
    actions: [SETTINGS],
    canRetry: false,
  },
  billing_error: {
    title: '余额不足',
    message: '模型服务的账户余额不足或额度已用完。请充值，或换一个模型，然后再发一次。',
    actions: [SETTINGS],
    canRetry: false,
  },
  rate_limited: {
    title: '请求太多',
    message: '模型服务的请求太多，或额度已用完。请过一会儿再发；如果一直这样，请检查账户的额度。',
    actions: [RETRY],
    canRetry: true,
    retryDelayMs: 5000,
  },
  provider_error: {
    title: '模型服务出错',
    message: '模型服务暂时不可用。请过一会儿再发一次。',
    actions: [RETRY],
    canRetry: true,
    retryDelayMs: 5000,
  },
  service_error: {
    title: '服务出错',
    message: '服务暂时不可用。请过一会儿再发一次。',
    actions: [RETRY],
    canRetry: true,
    retryDelayMs: 2000,
  },
  service_unavailable: {
    title: '服务不可用',
    message: '模型服务暂时不可用。请过一会儿再发一次。',
    actions: [RETRY],
    canRetry: true,
    retryDelayMs: 2000,
  },
  program_failed: {
    title: '程序意外停止',
    message: '负责回答的程序意外停止了。请再发一次；如果一直这样，请重新启动 Korvane。',
    actions: [RETRY],
    canRetry: true,
    retryDelayMs: 1000,
  },
  network_error: {
    title: '连接失败',
    message: '连接不上模型服务，或连接中途断开了。请检查网络，然后再发一次。',
    actions: [RETRY],
    canRetry: true,
    retryDelayMs: 2000,
  },
  model_silent: {
    title: '模型没有回应',
    message: '模型服务很久没有回应，已不再等待。请过一会儿再发一次；如果一直这样，请换一个模型。',
    actions: [RETRY],
    canRetry: true,
  },
  proxy_error: {
    title: '请求被拦下',
    message: '网络中的代理或防火墙拦下了发给模型的请求。请检查代理设置，或换一个网络。',
    actions: [RETRY, SETTINGS],
    canRetry: true,
    retryDelayMs: 2000,
  },
  mcp_auth_required: {
    title: '需要登录工具服务',
    message: '工具服务的登录已过期，请重新登录。',
    actions: [SIGN_IN],
    canRetry: false,
  },
  mcp_unreachable: {
    title: '连接不上工具服务',
    message: '连接不上工具服务。请检查网络，然后再发一次。',
    actions: [RETRY],
    canRetry: true,
    retryDelayMs: 2000,
  },
  model_no_tool_support: {
    title: '模型不能使用工具',
    message: '这个模型不能使用工具，数字伙伴无法靠它工作。请换一个模型。',
    actions: [SETTINGS],
    canRetry: false,
  },
  model_no_picture_support: {
    title: '模型不能看图片',
    message: '这个模型不能看图片。请去掉图片，或换一个能看图片的模型，然后再发一次。',
    actions: [SETTINGS],
    canRetry: false,
  },
  invalid_model: {
    title: '没有这个模型',
    message: '模型服务没有这个模型。请换一个模型，或检查模型的名称和服务的地址。',
    actions: [SETTINGS],
    canRetry: false,
  },
  data_policy_error: {
    title: '隐私设置不允许',
    message: '由于账户的隐私设置，模型服务拒绝了请求。请到服务商的网站修改设置，或换一个模型。',
    actions: [SETTINGS],
    canRetry: false,
  },
  invalid_request: {
    title: '请求被拒绝',
    message: '模型服务拒绝了这次请求。请换个说法再发一次；如果内容很长或带有图片，请先减少一些。',
    actions: [],
    canRetry: false,
  },
  request_too_large: {
    title: '内容过大',
    message: '内容超出了模型能接受的大小。请缩短内容，或开始新任务。',
    actions: [],
    canRetry: false,
  },
  image_too_large: {
    title: '图片过大',
    message: '图片太大，模型无法读取。请缩小图片，然后在新任务里发送。',
    actions: [],
    canRetry: false,
  },
  unreadable_image: {
    title: '图片无法读取',
    message: '模型无法读取其中的图片。请把图片另存为 PNG 或 JPEG，或去掉图片，然后再发一次。',
    actions: [],
    canRetry: false,
  },
  answer_refused: {
    title: '模型拒绝回答',
    message: '模型拒绝回答这个请求。请换一种说法，或开始新任务。',
    actions: [],
    canRetry: false,
  },
  empty_answer: {
    title: '没有回答',
    message: '模型没有给出回答。请重试，或换一个模型。',
    actions: [RETRY],
    canRetry: true,
  },
  going_in_circles: {
    title: '没有进展',
    message: '模型一直重复同样的步骤，没有进展，已经停下。请换个说法再发一次，或换一个模型。',
    actions: [],
    canRetry: false,
  },
  answer_too_long: {
    title: '回答过长',
    message: '回答太长，超出了模型一次能写的长度。请把任务分成几步。',
    actions: [],
    canRetry: false,
  },
  context_full: {
    title: '对话过长',
    message: '对话太长，模型没能写完回答。再发一条消息，会先整理前面的内容再继续；也可以开始新任务。',
    actions: [RETRY],
    canRetry: true,
  },
  conversation_lost: {
    title: '对话记录缺失',
    message: '前面的对话没能恢复。请再发一次，或开始新任务。',
    actions: [RETRY],
    canRetry: true,
  },
  branch_point_lost: {
    title: '分支的起点缺失',
    message: '分支开始的那条消息已不在对话里。请再发一次，或开始新任务。',
    actions: [RETRY],
    canRetry: true,
  },
  damaged_configuration: {
    title: '配置文件损坏',
    message: '程序的配置文件已损坏，没能修复。请重新启动程序，然后再发一次。',
    actions: [RETRY],
    canRetry: true,
  },
  root_refused: {
    title: '当前权限模式不可用',
    message:
      '应用以 root/sudo 身份运行时，不能使用“全部允许”权限模式。请使用普通用户运行应用，或将当前数字伙伴的权限模式切换为“询问/安全”。',
    actions: [{ key: 's', label: '切换权限模式', command: '/settings', action: 'settings' }],
    canRetry: false,
  },
  broken_installation: {
    title: '运行环境初始化失败',
    message: '运行环境缺少必要目录。请重启应用；如果仍然失败，请重新安装后再试。',
    actions: [],
    canRetry: true,
  },
  unknown_error: {
    title: '出了点问题',
    message: '回答没有完成。请再发一次。',
    actions: [RETRY],
    canRetry: true,
  },
})

/** The kind of a failure. */
export type ErrorCode = keyof typeof ERROR_DEFINITIONS

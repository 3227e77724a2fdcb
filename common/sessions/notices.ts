/**
 * What the program itself says in a conversation, beside failures (`error-definitions.ts`). The events that carry such
 * a text take no other, so that nothing in another language gets there.
 */
export const NOTICES = {
  compacting: '对话很长，正在整理前面的内容…',
  compacted: '已整理前面的对话',
  nothingToCompact: '前面没有需要整理的内容。',
  restoringContext: '正在恢复对话的内容…',
  endedQuietly: '步骤已经做完，模型没有另外说明。',
  askingAgain: '模型没有给出可用的回答，正在重试…',
  repairingConfiguration: '正在修复配置文件…',
  restartingProgram: '程序已更新，正在重新连接…',
  refreshingSignIn: '正在重新连接账户的模型…',
  interrupted: '已停止',
  preferencesChanged: '你的偏好在这次任务开始后有改动，新任务会用新的偏好。',
  emptyMessage: '消息是空的，没有发送。请写点什么再发。',
  noCredentials: '没有找到模型服务的密钥。请退出登录后重新登录。',
} as const

export const skillsNotFound = (names: readonly string[]) =>
  `找不到技能：${names.join('、')}。请从消息里去掉它，或先添加这个技能。` as const

/** Stored with the request to sign in to a source. */
export const signInNeeded = (sourceName: string): string => `需要登录“${sourceName}”。`

const quoted = (names: readonly string[]): string => names.map(name => `“${name}”`).join('、')

export const connectingSources = (names: readonly string[]) => `正在连接${quoted(names)}…` as const
export const sourcesConnected = (names: readonly string[]) => `已连接${quoted(names)}` as const
export const sourcesMissing = (names: readonly string[]) => `暂时连不上${quoted(names)}，原因见连接器设置` as const

export const modelIsBusy = (seconds: number) => `模型服务繁忙，${seconds} 秒后重试…` as const

export type Notice =
  | (typeof NOTICES)[keyof typeof NOTICES]
  | ReturnType<
      | typeof skillsNotFound
      | typeof modelIsBusy
      | typeof connectingSources
      | typeof sourcesConnected
      | typeof sourcesMissing
    >

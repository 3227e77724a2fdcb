/** What the main process tells of a turn, in its own words and in those of the page. */
const NOTICES: ReadonlyMap<string, string> = new Map([
  ['Token expired, refreshing session…', '密钥没有通过，正在重新登录后再试…'],
  ['Compacting conversation...', '对话很长，正在整理前面的内容…'],
  ['Compacted Conversation', '已整理前面的对话'],
  ['Restoring conversation context...', '正在恢复对话的内容…'],
  ['Branch fork failed, restoring context from history...', '正在恢复对话的内容…'],
  ['Branch point was compacted on server, retrying with nearest available context...', '正在恢复对话的内容…'],
  ['The model returned no usable answer; retrying once...', '模型没有给出可用的回答，正在重试…'],
  ['Repairing configuration file...', '正在修复配置文件…'],
  ['Reconnecting after update...', '程序已更新，正在重新连接…'],
  [
    'Note: Your preferences changed since this session started. Start a new session to apply changes.',
    '你的偏好在这次任务开始后有改动，新任务会用新的偏好。',
  ],
  ['Authentication failed. Please check your credentials.', '登录没有通过。请退出登录后重新登录，然后再发一次。'],
  [
    'One or more uploaded files could not be registered as File Resources',
    '有的文件无法读取。请重新添加文件，然后再发一次。',
  ],
  ['Unknown error', '出了点问题。请再发一次。'],
])

/**
 * The lookup takes the whole text exactly, case and punctuation included: "Compacting
 * conversation..." with three dots is found, the same words with one ellipsis character are not. A
 * text without an entry comes back unchanged, so a notice reworded at its source shows in its
 * original words until its key here is changed too.
 */
export const explainNotice = (text: string): string => NOTICES.get(text) ?? text

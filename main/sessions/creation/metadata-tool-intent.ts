// How people ask for a change of a session's labels or status, in Chinese and in English.

const LABEL = '(?:标签|\\b(?:labels?|tags?)\\b)'
const LABEL_WORD = '\\b(?:labels?|tags?)\\b'
const LABEL_VERB = '\\b(?:add|set|change|replace|update|assign|apply)\\b'
const STATUS = '(?:状态|\\bstatus\\b)'
const STATE_WORD = '\\b(?:todo|done|completed?|in[-_ ]?progress)\\b'

const EXPLICIT_CALL = anyOf(
  '(?:调用|使用|执行).{0,12}\\bset_session_(?:labels|status)\\b',
  '\\b(?:call|use|run|execute)\\b.{0,20}\\bset_session_(?:labels|status)\\b',
)

const SESSION = anyOf(
  '(?:当前|这个|本|该)\\s*(?:会话|对话|聊天)',
  '\\b(?:current|this)\\s+(?:chat|conversation)\\b',
  '\\bsession\\b',
)

const CHANGE = anyOf(
  `(?:打|加|添加|设置|设定|修改|改|替换|更新).{0,12}${LABEL}`,
  `${LABEL}.{0,12}(?:设为|设置|设定|修改|改|替换|更新|添加|加)`,
  `${LABEL_VERB}.{0,30}${LABEL_WORD}`,
  `${LABEL_WORD}.{0,30}${LABEL_VERB}`,
  `(?:设置|设定|修改|改|更新).{0,12}${STATUS}`,
  `${STATUS}.{0,12}(?:设为|设置|设定|修改|改|更新)`,
  '\\b(?:set|change|update)\\b.{0,30}\\bstatus\\b',
  `(?:标记为|设为|置为).{0,12}(?:完成|已完成|进行中|待办|${STATE_WORD})`,
  `\\bmark\\b.{0,30}${STATE_WORD}`,
)

/** Whether the model gets the tools that change the session's own labels and status in this turn. */
export function shouldExposeSessionMetadataMutators(
  message: string,
  { explicitlyAllowed = false, startedByAutomation }: { explicitlyAllowed?: boolean; startedByAutomation: boolean },
): boolean {
  if (explicitlyAllowed || startedByAutomation) return true
  return EXPLICIT_CALL.test(message) || (SESSION.test(message) && CHANGE.test(message))
}

function anyOf(...patterns: string[]): RegExp {
  return new RegExp(patterns.join('|'), 'i')
}

/*
 * Turns an agent's permission requests and questions into Markdown prompts, and the chat messages
 * that come back into decisions or answers. Both directions share the same letters and numbers, so
 * what a prompt prints beside an option is what the matching accepts. Replies are brought to one
 * form before they are compared, and one that doesn't fit gives 'unknown' or undefined instead of
 * a guess. Nothing is kept between calls: the caller has to know which request a reply belongs to.
 */
import type {
  PermissionRequest,
  UserInputOption,
  UserInputQuestion,
  UserInputRequest,
  UserInputResponseAnswer,
} from '../../../common/sessions/session-requests'
import { cutMiddle, showHiddenCharacters, showInOneLine } from '../../../common/shown-text'

// A chat shows no cards. An agent's requests go there as texts with lettered options, and the next message answers.

export const DINGTALK_OPTION_LETTERS = 'ABCDEFGHIJKLMNOPQRSTUVWXYZ'

export interface PermissionDecision {
  allowed: boolean
  alwaysAllow: boolean
}

/**
 * The English cancel also stands among the refusals below, but 取消 doesn't, so parsePermissionReply
 * gives 'unknown' for it.
 */
const CANCEL_WORDS = ['取消', '跳过', '不用了', '算了', 'cancel', 'skip']

/**
 * Words must be in lower case with single blanks, since only the reply is normalized before the
 * comparison. The letters and digits have to agree with the A, B and C lines in
 * formatPermissionMarkdown. The decision object itself is handed out, not a copy, so callers
 * mustn't change it.
 */
const DECISIONS: [PermissionDecision, words: string[]][] = [
  [
    { allowed: true, alwaysAllow: false },
    ['a', '1', '批准', '同意', '允许', 'approve', 'approved', 'allow', 'yes', 'y', 'ok', '好的'],
  ],
  [
    { allowed: false, alwaysAllow: false },
    ['b', '2', '拒绝', '不同意', '不允许', 'deny', 'denied', 'reject', 'rejected', 'no', 'n', 'cancel'],
  ],
  [
    { allowed: true, alwaysAllow: true },
    ['c', '3', '总是允许', '本会话允许', '会话内允许', 'always', 'always allow', 'allow always'],
  ],
]

const CHOOSE_ONE = '请回复选项字母、序号或选项内容'
const INSTRUCTIONS: Record<UserInputQuestion['type'], string> = {
  single_choice: CHOOSE_ONE,
  confirm: CHOOSE_ONE,
  multi_choice: '请回复选项字母或序号，可用逗号分隔多个选项',
  text: '请直接回复补充内容',
}

export const normalizeReplyText = (text: string): string => text.trim().replace(/\s+/g, ' ')

const asWord = (text: string): string => normalizeReplyText(text).toLowerCase()

export const isCancelReply = (text: string): boolean => CANCEL_WORDS.includes(asWord(text))

/** Only a whole reply counts: "不允许删除" decides nothing. */
export const parsePermissionReply = (text: string): PermissionDecision | 'unknown' =>
  DECISIONS.find(([, words]) => words.includes(asWord(text)))?.[0] ?? 'unknown'

/**
 * Counted before hidden characters are shown and backticks are spaced out, so the text that is
 * sent can be longer.
 */
const MAX_COMMAND = 1200
const MAX_FACT = 300

// The model and its command write what stands in these messages, and a chat shows Markdown.

/** Three backticks would end the block that the command stands in. */
const asCode = (text: string): string =>
  showHiddenCharacters(cutMiddle(text, MAX_COMMAND)).replace(/`{3,}/g, ticks => [...ticks].join(' '))

/**
 * Wide forms look alike but have no meaning in Markdown. Underscores are replaced in pairs only,
 * so a name such as read_file stays as it is.
 */
const WIDE: Record<string, string> = { '<': '＜', '[': '［', '`': '｀', '*': '＊', __: '＿＿' }

/** Pictures, links, code and bold labels stay text: they could show another question. */
const asFact = (text: string): string =>
  showInOneLine(cutMiddle(text, MAX_FACT)).replace(/[<[`*]|__/g, sign => WIDE[sign] ?? sign)

export function formatPermissionMarkdown(request: PermissionRequest): string {
  const { toolName, type, description, reason, impact, command } = request
  // The facts appear in the order of these keys, and those without a text get no line.
  const facts = Object.entries({ 工具: toolName, 类型: type, 说明: description, 原因: reason, 影响: impact })
  return [
    '### 需要远程审批',
    facts.flatMap(([label, text]) => (text ? `**${label}**：${asFact(text)}` : [])).join('\n'),
    ...(command ? [`**命令 / 操作内容**：\n\`\`\`\n${asCode(command)}\n\`\`\``] : []),
    '请直接回复一个选项：',
    'A. 批准本次\nB. 拒绝\nC. 本会话总是允许',
    '远程审批只作用于当前 Korvane 会话；工作区级持久规则仍需回到桌面端管理。',
  ].join('\n\n')
}

/**
 * Index 25 gives Z and index 26 gives 27, which is also that option's number, so the two ways of
 * counting never name different options.
 */
export const optionLetter = (index: number): string => DINGTALK_OPTION_LETTERS[index] ?? String(index + 1)

export function formatQuestionMarkdown(
  { title, questions }: Pick<UserInputRequest, 'title' | 'questions'>,
  index: number,
): string {
  const asked = questions[index]
  if (!asked) throw new RangeError(`The request has no question ${index}`)
  // A single question gets no count; the second of two gets "2/2. ".
  const place = questions.length > 1 ? `${index + 1}/${questions.length}. ` : ''
  const options = (asked.options ?? []).map(
    ({ label, recommended, description }, position) =>
      `${optionLetter(position)}. ${normalizeReplyText(label)}${recommended ? '（推荐）' : ''}${description ? ` - ${normalizeReplyText(description)}` : ''}`,
  )
  return [
    `### ${title || '需要你补充信息'}`,
    `**${place}${asked.header || '问题'}**`,
    asked.question,
    ...(options.length > 0 ? [options.join('\n')] : []),
    `${INSTRUCTIONS[asked.type]}；回复“取消”可跳过本次补充。`,
  ].join('\n\n')
}

/**
 * A blank id is replaced by one made from the position, such as option_1 for index 0. Matching and
 * answering both use this, so they must pass the option's index in the same list.
 */
export const getOptionId = (option: UserInputOption, index: number): string => option.id.trim() || `option_${index + 1}`

export function matchOptionToken({ options = [] }: UserInputQuestion, token: string): UserInputOption | undefined {
  const word = asWord(token)
  if (!word) return undefined
  // The first option that fits wins. Letter, number, id and label all go through asWord, so case
  // and extra blanks make no difference.
  return options.find((option, index) =>
    [optionLetter(index), String(index + 1), getOptionId(option, index), option.label].map(asWord).includes(word),
  )
}

export function parseChoiceReply(question: UserInputQuestion, text: string): UserInputOption[] | undefined {
  // A label may hold commas and blanks itself.
  const whole = matchOptionToken(question, text)
  if (whole) return [whole]
  const tokens = text.split(/[\s,，、;；/]+/).filter(Boolean)
  const chosen = tokens.flatMap(token => matchOptionToken(question, token) ?? [])
  // Tokens that match nothing are dropped from chosen, so a shorter list means that one was not
  // understood, and then the whole reply counts for nothing: "A, Ω" doesn't choose A. The Set
  // removes repeats but keeps the order of the reply, so C/A/C gives C, then A.
  return tokens.length > 0 && chosen.length === tokens.length ? [...new Set(chosen)] : undefined
}

export function parseDingTalkAnswer(question: UserInputQuestion, reply: string): UserInputResponseAnswer | undefined {
  const text = normalizeReplyText(reply)
  if (!text) return undefined
  const answer = { questionId: question.id, skipped: false }
  if (question.type === 'text') return { ...answer, text }
  // Cutting to one comes after the parsing: "A B" answers a single choice with A, but both tokens
  // must be options.
  const chosen = parseChoiceReply(question, text)?.slice(0, question.type === 'multi_choice' ? undefined : 1)
  if (!chosen) return undefined
  // Options without a value are left out, so this list can be shorter than the ids and must not be
  // paired with them by position.
  const values = chosen.flatMap(({ value }) => value?.trim() || [])
  return {
    ...answer,
    selectedOptionIds: chosen.map(option => getOptionId(option, question.options?.indexOf(option) ?? 0)),
    selectedOptionLabels: chosen.map(({ label }) => label),
    ...(values.length > 0 && { selectedOptionValues: values }),
  }
}

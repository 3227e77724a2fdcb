import type { FileResourceOperation, FileResourceRef } from '../../../common/knowledge/file-resources'

const ACTIONS = '生成|创建|制作|导出|输出|保存|改写|修改|更新|修复|调整'
const ARTEFACTS = '报告|图表|图片|海报|网页|html|文档|文件|表格|工作簿|pdf|word|docx|excel|xlsx|pptx|csv'

// Words count wherever they stand, also inside longer ones.
const SKILL_MENTION = /\[skill:[^\]\r\n]+\]/i
const TRANSFORM_INTENTS = [
  /(?:导出|另存|保存为|转换|转成|生成|创建|制作|输出).{0,16}(?:文件|报告|表格|工作簿|文档|图片|pdf|word|docx|excel|xlsx|csv)/i,
  /(?:export|convert|save\s+as|generate|create).{0,24}(?:file|report|workbook|document|pdf|docx|xlsx|csv)/i,
]
const QUERY_INTENTS = [
  /字段|列名|表头|有哪些列|多少列|前\s*\d*\s*行|示例行|样例行|预览|文件内容|内容是什么/,
  /schema|column|header|sample\s+row|preview|text\s+head|what(?:'s|’s|\s+is)\s+in\s+th(?:is|e)\s+file/i,
]
const OUTPUT_INTENTS = [
  new RegExp(`(?:${ACTIONS}).{0,24}(?:${ARTEFACTS})`, 'i'),
  new RegExp(`(?:${ARTEFACTS}).{0,24}(?:${ACTIONS})`, 'i'),
  /(?:generate|create|build|export|save|rewrite|modify|update|fix|adjust).{0,32}(?:report|chart|image|poster|webpage|html|document|file|workbook|pdf|docx|xlsx|pptx|csv)/i,
]

const matchesAny = (text: string, patterns: readonly RegExp[]): boolean => patterns.some(pattern => pattern.test(text))

/** Whether the message only asks about its one file, or wants something made of its files. */
export function classifyFileResourceOperation(
  message: string,
  resources: readonly FileResourceRef[],
): FileResourceOperation | undefined {
  const text = message.trim()
  // A skill brings its own way of dealing with files.
  if (!text || resources.length === 0 || SKILL_MENTION.test(text)) return undefined
  if (matchesAny(text, TRANSFORM_INTENTS)) return 'transform'
  const canQuery = resources.length === 1 && resources.every(supportsAtomicQuery)
  return canQuery && matchesAny(text, QUERY_INTENTS) ? 'query' : undefined
}

const supportsAtomicQuery = ({ state, mediaKind, capabilities }: FileResourceRef): boolean =>
  state === 'ready' && mediaKind === 'text' && capabilities.includes('query')

/** Whether the message wants a file that stays, such as a report or a chart. */
export const declaresPersistentOutput = (message: string): boolean => matchesAny(message.trim(), OUTPUT_INTENTS)

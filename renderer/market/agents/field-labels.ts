/*
 * Makes the texts of a parameter's form field: its label, its placeholder and whether it deserves
 * a large text area. For the label, getFieldLabel tries one source after another and takes the
 * first that yields text. Chinese sentences are cut down to their core, known names are looked up,
 * and other names are split into words that are translated or capitalized.
 */
import type { RunnableAgentSchema } from '../../../common/partners/runnable-agent'
import { normalizeOptionalText } from '../../shell/cloud/read-fields'

// Maps, since a parameter may be called "constructor".
const COMMON_FIELD_LABELS = new Map(
  Object.entries({
    task: '任务',
    prompt: '提示词',
    instruction: '指令',
    instructions: '指令',
    topic: '主题',
    title: '标题',
    content: '内容',
    text: '文本',
    query: '查询内容',
    question: '问题',
    keyword: '关键词',
    keywords: '关键词',
    style: '风格',
    tone: '语气',
    target: '目标',
    audience: '受众',
    target_audience: '目标受众',
    role: '角色',
    persona: '人设',
    memory: '记忆',
    context: '上下文',
    background: '背景',
    requirement: '要求',
    requirements: '要求',
    format: '格式',
    language: '语言',
    url: '链接',
    link: '链接',
    count: '数量',
    limit: '数量限制',
    start_date: '开始日期',
    end_date: '结束日期',
    date: '日期',
    time: '时间',
    deadline: '截止时间',
    platform: '平台',
    channel: '渠道',
    product: '产品',
    brand: '品牌',
    user: '用户',
    customer: '客户',
    file: '文件',
    path: '路径',
    data: '数据',
    notes: '备注',
  }),
)

/**
 * Looked up word by word, after splitting. Compound entries such as `target_audience` can
 * therefore match only as a whole key or title, in COMMON_FIELD_LABELS.
 */
const WORD_LABELS = new Map([
  ...COMMON_FIELD_LABELS,
  ...Object.entries({
    uri: '链接',
    min: '最小',
    max: '最大',
    start: '开始',
    end: '结束',
    description: '描述',
    summary: '摘要',
    examples: '示例',
    reference: '参考',
    source: '来源',
    type: '类型',
    mode: '模式',
    output: '输出',
    input: '输入',
  }),
])

const MAX_LABEL = 12

const hasChinese = (text: string) => /[\u4e00-\u9fff]/.test(text)

/**
 * Splits before a capital that follows a small letter or digit, before the last capital of a run,
 * and at other signs: "HTMLParser" gives HTML and Parser, "user-id" gives user and id.
 */
const splitFieldWords = (text: string): string[] =>
  text.split(/(?<=[a-z0-9])(?=[A-Z])|(?<=[A-Z])(?=[A-Z][a-z])|[^A-Za-z0-9\u4e00-\u9fff]+/).filter(Boolean)

const normalizeFieldKey = (key: string): string => splitFieldWords(key).join('_').toLowerCase()

function labelFromWords(text: string): string {
  const words = splitFieldWords(text)
  const labelOf = (word: string) => WORD_LABELS.get(word.toLowerCase())
  // One known word is enough to join all without spaces, the unknown ones unchanged: "maxItems"
  // becomes "最大Items".
  if (words.some(labelOf)) return words.map(word => labelOf(word) ?? word).join('')
  return words.map(word => word.charAt(0).toUpperCase() + word.slice(1).toLowerCase()).join(' ')
}

/** Models write a whole sentence where a label is wanted: "请输入要分析的文章内容。" is "文章内容". */
function compactChineseLabel(text: string): string {
  const sentence = (text.split(/[。；;.!?\n\r]/, 1)[0] ?? '').trim()
  // Each step strips at most one opening, in this order: first the request, then the verb. "生成的标题"
  // has only the verb and becomes "标题".
  const rest = sentence
    .replace(/^(?:请输入|请填写|请提供|填写|输入|提供|用于|用来|需要|要|待)/, '')
    .replace(/^(?:生成|分析|处理|创作|搜索|查询|发布|整理|总结|撰写)的?/, '')
    .trim()
  // Prefers what follows the first "的" that has 2 to 12 characters after it up to the end:
  // "用户的目标的名称" gives "目标的名称". Otherwise the rest is used, or the sentence if stripping left
  // nothing. Spreading makes the cut count code points, so no surrogate pair is split.
  const label = [...(/的([\u4e00-\u9fffA-Za-z0-9]{2,12})$/.exec(rest)?.[1] || rest || sentence)]
  return label.slice(0, MAX_LABEL).join('') + (label.length > MAX_LABEL ? '...' : '')
}

/** A short Chinese label for a parameter that a model has described in any way. */
export function getFieldLabel(key: string, schema: Partial<RunnableAgentSchema>): string {
  // The order below matters: a Chinese title beats the key's common label, which beats a Chinese
  // description. The bare key comes last, for one without any letters or digits, such as "$".
  const title = normalizeOptionalText(schema.title) ?? ''
  const description = normalizeOptionalText(schema.description) ?? ''
  return (
    (hasChinese(title) && compactChineseLabel(title)) ||
    COMMON_FIELD_LABELS.get(normalizeFieldKey(key)) ||
    (hasChinese(description) && compactChineseLabel(description)) ||
    COMMON_FIELD_LABELS.get(normalizeFieldKey(title)) ||
    labelFromWords(title) ||
    labelFromWords(key) ||
    key
  )
}

export function getFieldPlaceholder(label: string, { type, enum: choices }: RunnableAgentSchema): string {
  if (type === 'number' || type === 'integer') return `请输入${label}`
  if (Array.isArray(choices)) return `请选择${label}`
  return type === 'string' ? `请输入${label}` : ''
}

/**
 * The label is tested as well, since a key like "x" says nothing. The patterns match anywhere, so
 * "context" counts through "text".
 */
export const shouldUseLargeTextarea = (key: string, label: string): boolean =>
  /task|prompt|content|text|description|requirement/.test(normalizeFieldKey(key)) ||
  /任务|内容|文本|描述|要求/.test(label)

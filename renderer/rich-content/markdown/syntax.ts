import type { Root } from 'mdast'
import remarkBreaks from 'remark-breaks'
import remarkCjkFriendly from 'remark-cjk-friendly'
import remarkFrontmatter from 'remark-frontmatter'
import remarkGemoji from 'remark-gemoji'
import remarkGfm from 'remark-gfm'
import remarkMath from 'remark-math'
import remarkParse from 'remark-parse'
import { type PluggableList, type Processor, unified } from 'unified'

/** "answer" is what a model writes; "writing" is what a person types into an editor. */
export type MarkdownDialect = 'answer' | 'writing'

/** A price like $5 is no formula in an answer. */
export const MARKDOWN_MATH_OPTIONS = { singleDollarTextMath: false }

/** 10~20 and 30~40 are ranges. */
const GFM_OPTIONS = { singleTilde: false }

export const SYNTAX: Record<MarkdownDialect, PluggableList> = {
  // Without the second one **重点：**说明 keeps its asterisks.
  answer: [[remarkGfm, GFM_OPTIONS], remarkCjkFriendly, [remarkMath, MARKDOWN_MATH_OPTIONS]],
  writing: [[remarkGfm, GFM_OPTIONS], remarkCjkFriendly, remarkMath, remarkFrontmatter, remarkBreaks, remarkGemoji],
}

const INLINE_CONSTRUCTS = [
  'attention autolink codeText htmlText labelEnd labelStartImage labelStartLink mathText strikethrough',
  'emailAutolink protocolAutolink wwwAutolink gfmFootnoteCall gfmPotentialFootnoteCall',
].flatMap(line => line.split(' '))

function blocksOnly(this: Processor) {
  const data = this.data()
  data.micromarkExtensions?.push({ disable: { null: INLINE_CONSTRUCTS } })
  data.fromMarkdownExtensions = data.fromMarkdownExtensions?.flat().map(extension => ({ ...extension, transforms: [] }))
}

const parsers = {
  answer: unified().use(remarkParse).use(SYNTAX.answer).use(blocksOnly).freeze(),
  writing: unified().use(remarkParse).use(SYNTAX.writing).use(blocksOnly).freeze(),
}

/** The blocks of a text without the marks inside them, where a parser's time goes. */
export const parseOutline = (text: string, dialect: MarkdownDialect): Root => parsers[dialect].parse(text)

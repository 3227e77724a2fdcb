import type { Root } from 'mdast'
import remarkBreaks from 'remark-breaks'
import remarkCjkFriendly from 'remark-cjk-friendly'
import remarkFrontmatter from 'remark-frontmatter'
import remarkGemoji from 'remark-gemoji'
import remarkGfm from 'remark-gfm'
import remarkMath from 'remark-math'
import remarkParse from 'remark-parse'
import { type PluggableList, unified } from 'unified'

/** "answer" is what a model writes; "writing" is what a person types into an editor. */
export type MarkdownDialect = 'answer' | 'writing'

/** A price like $5 is no formula in an answer. */
export const MARKDOWN_MATH_OPTIONS = { singleDollarTextMath: false }

export const SYNTAX: Record<MarkdownDialect, PluggableList> = {
  // Without the second one **重点：**说明 keeps its asterisks.
  answer: [remarkGfm, remarkCjkFriendly, [remarkMath, MARKDOWN_MATH_OPTIONS]],
  writing: [remarkGfm, remarkCjkFriendly, remarkMath, remarkFrontmatter, remarkBreaks, remarkGemoji],
}

const parsers = {
  answer: unified().use(remarkParse).use(SYNTAX.answer).freeze(),
  writing: unified().use(remarkParse).use(SYNTAX.writing).freeze(),
}

export const parseMarkdown = (text: string, dialect: MarkdownDialect): Root => parsers[dialect].parse(text)

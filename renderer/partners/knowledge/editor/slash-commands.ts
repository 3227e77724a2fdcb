/*
 * Holds the blocks that the slash menu offers and searches them by what was typed after the slash.
 * Most entries take their title and their change from BLOCKS, so they behave like the same block
 * elsewhere; the divider is spelled out by hand.
 */
import type { ChainedCommands } from '@tiptap/core'
import type { SlashMenuItem } from '../../../rich-content/editor/slash-menu-surface'
import { BLOCKS, type KnowledgeBlockType } from './block-types'

export interface SlashCommand extends SlashMenuItem {
  /** English, pinyin and Chinese words that find it. */
  aliases: string[]
  /**
   * Adds its step to a chain and returns it; the caller runs the chain.
   */
  apply: (chain: ChainedCommands) => ChainedCommands
}

/**
 * `aliases` is split at single spaces, so an alias cannot contain one.
 */
const command = (key: KnowledgeBlockType, detail: string, marker: string, aliases: string): SlashCommand => ({
  key,
  title: BLOCKS[key].label,
  detail,
  marker,
  aliases: aliases.split(' '),
  apply: BLOCKS[key].toggle,
})

const SLASH_COMMAND_ITEMS: SlashCommand[] = [
  command('paragraph', '普通文本段落', 'P', 'text paragraph duanluo 正文 段落'),
  command('h1', '页面主标题', 'H1', 'h1 title heading biaoti 标题 一级标题'),
  command('h2', '章节标题', 'H2', 'h2 heading biaoti 标题 二级标题'),
  command('h3', '小节标题', 'H3', 'h3 heading biaoti 标题 三级标题'),
  command('bullet', '无序要点', '•', 'bullet list liebiao 项目 列表 无序列表'),
  command('ordered', '有序步骤', '1.', 'ordered number list bianhao 有序列表 编号 步骤'),
  command('task', '待办事项', '☐', 'task todo check renwu 待办 任务'),
  command('quote', '强调摘录', '“', 'quote blockquote yinyong 引用'),
  command('code', '多行代码', '{}', 'code codeblock daima 代码'),
  {
    key: 'divider',
    title: '分割线',
    detail: '区分内容段落',
    marker: '—',
    aliases: ['divider', 'line', 'hr', 'fengexian', '分割线'],
    apply: chain => chain.setHorizontalRule(),
  },
]

export function slashCommandItems(query: string): SlashCommand[] {
  // ' H1' becomes 'h1' here, which then matches an alias by substring.
  const wanted = query.trim().toLowerCase()
  // An empty query is part of every text, so a bare "/" lists all commands, in list order.
  return SLASH_COMMAND_ITEMS.filter(({ title, detail, aliases }) =>
    [title, detail, ...aliases].some(text => text?.toLowerCase().includes(wanted)),
  )
}

/*
 * Gives the titles shown for the number codes of loops, conditions and custom actions, with a
 * general title for a code that its table lacks.
 */
import type { ConditionClass, CustomCodeMode, LoopType } from '../../../common/apps/task-document'

/**
 * `Record` over the type demands an entry for each of its codes, so a new loop type won't compile
 * without a title here.
 */
const LOOP_TYPE_TITLES: Record<LoopType, string> = {
  0: '循环 - 单个元素（多用于循环点击下一页）',
  1: '循环 - 不固定元素列表',
  2: '循环 - 固定元素列表',
  3: '循环 - 文本列表（多用于循环在文本框输入文字）',
  4: '循环 - 网址列表（多用于循环打开网页）',
  5: '循环 - JavaScript返回值（需要以return开头）',
  6: '循环 - 系统命令返回值',
  7: '循环 - 执行环境下Python表达式值（eval操作）',
}

const CONDITION_TITLES: Record<ConditionClass, string> = {
  0: '无条件',
  1: '当前页面包含文本',
  2: '当前页面包含元素',
  3: '当前循环项包含文本',
  4: '当前循环项包含元素',
  5: 'JavaScript返回值（需要以return开头）',
  6: '系统命令返回值',
  7: '针对当前循环项的JavaScript返回值',
  8: '执行环境下Python表达式值（eval操作）',
}

const CODE_MODE_TITLES: Record<CustomCodeMode, string> = {
  0: '运行JavaScript（如需要获取返回值需要以return开头）',
  1: '运行操作系统命令',
  2: '循环内元素执行JavaScript',
  3: '退出循环',
  4: '跳过当前循环',
  5: '执行环境下运行Python代码（exec操作）',
  6: '执行环境下Python表达式值（eval操作）',
  7: '暂停程序',
  8: '刷新页面',
  9: '发送邮件',
  10: '清空字段值',
  11: '生成新行',
  12: '退出程序',
  13: '执行python代码段',
}

/**
 * Takes the table as one over plain numbers, so any code may be asked for: for loops, 6 gives '循环
 * - 系统命令返回值' and 99 gives '循环'.
 */
const titleFrom = (titles: Record<number, string>, otherwise: string) => (code: number) => titles[code] ?? otherwise

export const getLoopTypeTitle = titleFrom(LOOP_TYPE_TITLES, '循环')
export const getConditionTitle = titleFrom(CONDITION_TITLES, '条件分支')
export const getCodeModeTitle = titleFrom(CODE_MODE_TITLES, '自定义操作')

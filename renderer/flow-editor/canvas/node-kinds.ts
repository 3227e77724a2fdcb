import {
  ArrowLeftRight,
  Code,
  Database,
  GitBranch,
  Globe,
  List,
  type LucideIcon,
  Move,
  RefreshCw,
  SquarePen,
  Target,
} from 'lucide-react'
import { readStep } from '../../../common/apps/flow-steps'
import { CustomCodeMode, OptionType, type TaskFlowNode } from '../../../common/apps/task-document'

/** The slot of a card that is being dragged travels under this type. */
export const DRAG_TYPE = 'nodeindex'

/** What a "+" offers. */
export const operationButtons: readonly { option: OptionType; Icon: LucideIcon; label: string }[] = [
  { option: OptionType.OPEN_PAGE, Icon: Globe, label: '打开网页' },
  { option: OptionType.CLICK_ELEMENT, Icon: Target, label: '点击元素' },
  { option: OptionType.COLLECT_DATA, Icon: Database, label: '提取数据' },
  { option: OptionType.INPUT_TEXT, Icon: SquarePen, label: '输入文字' },
  { option: OptionType.CUSTOM_ACTION, Icon: Code, label: '自定义操作' },
  { option: OptionType.CHANGE_OPTION, Icon: ArrowLeftRight, label: '切换下拉' },
  { option: OptionType.MOUSE_MOVE, Icon: Move, label: '移动鼠标' },
  { option: OptionType.LOOP, Icon: RefreshCw, label: '循环' },
  { option: OptionType.IF_CONDITION, Icon: GitBranch, label: '条件判断' },
]

const BADGES: Partial<Record<OptionType, [icon: LucideIcon, category: string]>> = {
  [OptionType.OPEN_PAGE]: [Globe, '网页'],
  [OptionType.CLICK_ELEMENT]: [Target, '点击'],
  [OptionType.COLLECT_DATA]: [Database, '提取'],
  [OptionType.INPUT_TEXT]: [SquarePen, '输入'],
  [OptionType.CUSTOM_ACTION]: [Code, '代码'],
  [OptionType.CHANGE_OPTION]: [List, '下拉'],
  [OptionType.MOUSE_MOVE]: [Move, '移动'],
}

export const getNodeIcon = (option: OptionType) => BADGES[option]?.[0] ?? Code
export const getOptionLabel = (option: OptionType) => BADGES[option]?.[1] ?? '节点'

const ON_AN_ELEMENT = [OptionType.CLICK_ELEMENT, OptionType.INPUT_TEXT, OptionType.CHANGE_OPTION, OptionType.MOUSE_MOVE]
const RUNNABLE: readonly OptionType[] = [...ON_AN_ELEMENT, OptionType.OPEN_PAGE]
const MARKABLE: readonly OptionType[] = [
  ...ON_AN_ELEMENT,
  OptionType.COLLECT_DATA,
  OptionType.LOOP,
  OptionType.CONDITION_BRANCH,
]
const RUNNABLE_CODE: readonly number[] = [
  CustomCodeMode.RUN_JAVASCRIPT,
  CustomCodeMode.LOOP_ITEM_JAVASCRIPT,
  CustomCodeMode.REFRESH_PAGE,
]

export const canTrialRun = (node: TaskFlowNode) =>
  node.option === OptionType.CUSTOM_ACTION
    ? RUNNABLE_CODE.includes(readStep(node).codeMode)
    : RUNNABLE.includes(node.option)

export const canMark = ({ option }: TaskFlowNode) => MARKABLE.includes(option)

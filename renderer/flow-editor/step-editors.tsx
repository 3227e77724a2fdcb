import {
  ArrowLeftRight,
  Code,
  Database,
  GitBranch,
  GitFork,
  Globe,
  List,
  type LucideIcon,
  Move,
  Plus,
  RefreshCw,
  Repeat,
  SquarePen,
  Target,
} from 'lucide-react'
import type { ComponentType } from 'react'
import type { FlowStep } from '../../common/apps/step-kinds'
import { CustomCodeMode, OptionType } from '../../common/apps/task-document'
import { Button } from '../ui'
import { CollectDataFieldEditor } from './forms/collect-data-editor'
import { LinesField, Notice, NumberField, numbered, SelectField, TextField, YES_NO } from './forms/fields'
import { ConditionBranchConfig } from './forms/panels/condition-branch'
import { CustomActionConfig } from './forms/panels/custom-action'
import { LoopConfig } from './forms/panels/loop'
import {
  CommonAdvancedJSConfig,
  CommonAdvancedScrollConfig,
  ElementFields,
  IframeField,
  InItemField,
  type PanelProps,
  UseLoopField,
  XPathField,
} from './forms/shared-sections'
import { flowStore } from './model/flow-store'

interface StepEditor {
  /** On its card. */
  Icon: LucideIcon
  category: string
  /** What a "+" calls it, in the order of the kinds' numbers. Nothing for a kind that only comes with another. */
  offer: string | null
  OfferIcon?: LucideIcon
  /** Stands between the step's name and the rows that every step has. */
  Form: ComponentType<PanelProps> | null
  /** Whether a trial run of it is offered. */
  canTry: boolean | ((step: FlowStep) => boolean)
}

const OpenPageConfig = ({ node, step }: PanelProps) => (
  <>
    <UseLoopField node={node} step={step} label="使用循环中的链接" />
    {!step.useLoop && <LinesField name="links" label="网址列表（每行一个）" rows={3} />}
    <NumberField name="maxWaitTime" label="页面加载最长等待时间" />
    <CommonAdvancedScrollConfig />
  </>
)

const ClickElementConfig = (props: PanelProps) => (
  <>
    <ElementFields {...props} tooltip="XPath表达式" />
    <SelectField name="clickWay" label="点击方式" options={numbered('执行器引擎点击', 'JavaScript', '双击')} />
    <SelectField name="newTab" label="新标签页打开" options={YES_NO} />
    <NumberField name="maxWaitTime" label="点击后页面加载最长等待时间" />
    <NumberField name="downloadWaitTime" label="文件下载最长等待时间" />
    <SelectField name="alertHandleType" label="弹窗处理" options={numbered('无弹窗', '确认', '取消')} />
    <CommonAdvancedJSConfig />
    <CommonAdvancedScrollConfig />
  </>
)

const InputTextConfig = ({ node, step }: PanelProps) => (
  <>
    <UseLoopField node={node} step={step} label="使用循环中的文本" />
    <IframeField />
    {!step.useLoop && <LinesField name="value" label="输入内容" />}
    <NumberField name="index" label="输入框索引" />
    <InItemField node={node} step={step} />
    <XPathField node={node} />
    <CommonAdvancedJSConfig />
  </>
)

const OPTION_MODES = numbered('切换到下一个选项', '按索引切换', '按选项值切换', '按选项文本切换')

const ChangeOptionConfig = ({ node, step }: PanelProps) => (
  <>
    <IframeField />
    <UseLoopField node={node} step={step} label="使用循环内的索引值" />
    {node.isInLoop && step.useLoop && (
      <NumberField name="index" label="相对循环内文本索引值" tooltip="0表示使用整个循环文本，>0表示按~分割后的索引" />
    )}
    <InItemField node={node} step={step} />
    <XPathField node={node} />
    {!step.useLoop && <SelectField name="optionMode" label="切换模式" options={OPTION_MODES} />}
    {!step.useLoop && step.optionMode !== 0 && (
      <TextField name="optionValue" label="设定值" placeholder="不适用于切换到下一个选项模式" />
    )}
  </>
)

const IfConditionConfig = ({ node }: PanelProps) => (
  <>
    <Notice>分支从左到右依次判断</Notice>
    <p>
      当前分支数: <strong className="font-semibold">{node.sequence.length}</strong>
    </p>
    <Button className="border-dashed" icon={<Plus />} onClick={() => flowStore.addConditionBranch(node.index)}>
      添加新分支
    </Button>
  </>
)

const CODE_TO_TRY: readonly number[] = [
  CustomCodeMode.RUN_JAVASCRIPT,
  CustomCodeMode.LOOP_ITEM_JAVASCRIPT,
  CustomCodeMode.REFRESH_PAGE,
]

const unknownStep: StepEditor = { Icon: Code, category: '节点', offer: null, Form: null, canTry: false }

/** How the editor shows each kind of step. */
const STEP_EDITORS: Record<OptionType, StepEditor> = {
  [OptionType.ROOT]: unknownStep,
  [OptionType.OPEN_PAGE]: { Icon: Globe, category: '网页', offer: '打开网页', Form: OpenPageConfig, canTry: true },
  [OptionType.CLICK_ELEMENT]: {
    Icon: Target,
    category: '点击',
    offer: '点击元素',
    Form: ClickElementConfig,
    canTry: true,
  },
  [OptionType.COLLECT_DATA]: {
    Icon: Database,
    category: '提取',
    offer: '提取数据',
    Form: CollectDataFieldEditor,
    canTry: false,
  },
  [OptionType.INPUT_TEXT]: {
    Icon: SquarePen,
    category: '输入',
    offer: '输入文字',
    Form: InputTextConfig,
    canTry: true,
  },
  [OptionType.CUSTOM_ACTION]: {
    Icon: Code,
    category: '代码',
    offer: '自定义操作',
    Form: CustomActionConfig,
    canTry: ({ codeMode }) => CODE_TO_TRY.includes(codeMode),
  },
  [OptionType.CHANGE_OPTION]: {
    Icon: List,
    category: '下拉',
    offer: '切换下拉',
    OfferIcon: ArrowLeftRight,
    Form: ChangeOptionConfig,
    canTry: true,
  },
  [OptionType.MOUSE_MOVE]: { Icon: Move, category: '移动', offer: '移动鼠标', Form: ElementFields, canTry: true },
  [OptionType.LOOP]: {
    Icon: Repeat,
    category: '循环',
    offer: '循环',
    OfferIcon: RefreshCw,
    Form: LoopConfig,
    canTry: false,
  },
  [OptionType.IF_CONDITION]: {
    Icon: GitBranch,
    category: '判断',
    offer: '条件判断',
    Form: IfConditionConfig,
    canTry: false,
  },
  [OptionType.CONDITION_BRANCH]: {
    Icon: GitFork,
    category: '分支',
    offer: null,
    Form: ConditionBranchConfig,
    canTry: false,
  },
  [OptionType.SINGLE_PARAM]: unknownStep,
  [OptionType.INTERNAL_BRANCH]: unknownStep,
}

/** A flow from another version of the program may hold kinds that this one doesn't know. */
export const editorOf = (option: OptionType): StepEditor => STEP_EDITORS[option] ?? unknownStep

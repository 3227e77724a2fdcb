/*
 * Holds the groups of fields that several panels share, so that a parameter has the same name and
 * wording in each. The groups write through the form around them, while `node` and `step` only
 * decide what is shown. ElementFields joins the smaller groups and adds the XPath that a run would
 * end up with, worked out anew from `step` at each render.
 */
import type { FlowStep } from '../../../common/apps/step-kinds'
import type { TaskFlowNode } from '../../../common/apps/task-document'
import { Disclosure } from '../../ui'
import { flowStore } from '../model/flow-store'
import { getFinalXPath } from '../model/node-rules'
import { CheckField, CodeField, LinesField, NumberField, numbered, SelectField, ShownXPath, TextField } from './fields'
import { AllXPathsViewer } from './xpath-candidates'

export interface PanelProps {
  /**
   * Tells where the step lies, such as in a loop, and carries its parameters as stored.
   */
  node: TaskFlowNode
  /** Its parameters with their types, as a run reads them. */
  step: FlowStep
}

/**
 * Serves as the placeholder of both script boxes, so it shows only while a box is empty and is
 * never stored.
 */
export const REPLACING_EXAMPLE =
  '该元素用arguments[0]来表示，示例JS代码：arguments[0].innerText = arguments[0].innerText.replace("上海", "Shanghai")，即把元素文字中的“上海”替换为“Shanghai”，后续操作看到的是替换后的文字。'

/**
 * Shared by the panels for conditions and loops, whose `waitTime` takes 0 as no limit.
 */
export const SCRIPT_WAIT_LABEL = '最长等待脚本执行时间（0=无限）'

/**
 * Waiting around a step: before it for an element, if `waitElement` is filled in, and after it for
 * some seconds. `waitType` is 0 for a fixed and 1 for a random wait.
 */
export const CommonAdvancedConfig = () => (
  <Disclosure title="通用配置">
    <TextField name="waitElement" label="执行前等待元素出现" placeholder="填写要等待出现元素的XPath，不填写则不等待" />
    <NumberField name="waitElementIframeIndex" label="等待元素iframe索引" />
    <NumberField name="waitElementTime" label="该元素出现的最长等待时间" />
    <NumberField name="wait" label="执行完后等待秒数" />
    <SelectField name="waitType" label="等待类型" options={numbered('固定', '随机')} />
  </Disclosure>
)

/**
 * The two scripts run before and after the step's own work, each with its own time limit.
 */
export const CommonAdvancedJSConfig = () => (
  <Disclosure title="js脚本配置">
    <CodeField name="beforeJS" label="执行前执行JavaScript脚本" placeholder={REPLACING_EXAMPLE} />
    <NumberField name="beforeJSWaitTime" label="执行前最长等待脚本执行时间" />
    <CodeField name="afterJS" label="执行后执行JavaScript脚本" placeholder={REPLACING_EXAMPLE} />
    <NumberField name="afterJSWaitTime" label="执行后最长等待脚本执行时间" />
  </Disclosure>
)

/**
 * The type is stored as 0 to 3, from no scrolling to scrolling until nothing new appears. The
 * count starts at 1, as it matters only to the types that scroll a set number of times; the wait
 * moves in half seconds.
 */
export const CommonAdvancedScrollConfig = () => (
  <Disclosure title="滚动配置">
    <SelectField
      name="scrollType"
      label="页面滚动类型"
      options={numbered('不滚动', '滚动一屏', '滚动到底部', '持续滚动直到数据不变 ')}
    />
    <NumberField name="scrollCount" label="滚动次数(滚动类型设置为不滚动或一直滚动时请忽略此项)" min={1} />
    <NumberField name="scrollWaitTime" label="滚动后等待时间" step={0.5} />
  </Disclosure>
)

/**
 * Binds the same `iframe` value as the boxes that the condition and custom panels word for
 * themselves.
 */
export const IframeField = () => <CheckField name="iframe" label="元素在 iframe 中" />

/** A step that was moved out of its loop keeps the box for as long as it is ticked, or it could never be put right. */
export const UseLoopField = ({ node, step, label }: PanelProps & { label: string }) =>
  (node.isInLoop || step.useLoop) && <CheckField name="useLoop" label={label} />

/** For steps in which `useLoop` means the loop's text. */
export const InItemField = ({ node, step }: PanelProps) =>
  (node.isInLoop || step.relative) && <CheckField name="relative" label="使用相对于循环的XPath" />

/**
 * `texts` goes to the box alone. The viewer below it writes to the same `xpath` value when another
 * candidate is chosen, so both must lie in one form.
 */
export const XPathField = ({ node, ...texts }: { node: TaskFlowNode; tooltip?: string; placeholder?: string }) => (
  <>
    <LinesField name="xpath" label="XPath" {...texts} />
    <AllXPathsViewer node={node} />
  </>
)

/** The element of a step that can work on the item of its loop. */
export const ElementFields = ({ node, step, tooltip }: PanelProps & { tooltip?: string }) => (
  <>
    <IframeField />
    <UseLoopField node={node} step={step} label="使用相对于循环的XPath" />
    <XPathField node={node} tooltip={tooltip} />
    <ShownXPath
      label="任务运行时最终定位的本元素XPath"
      xpath={getFinalXPath(step.xpath, step.useLoop, flowStore.getTrialRunParentNode(node))}
    />
  </>
)

/*
 * Edits a loop: what it runs over, and when it stops. LoopConfig splits the types in two: up to
 * URL_LIST the loop has items and ItemFields asks for them, beyond that a script decides whether
 * to go on and CodeFields asks for it. The history wait and the scroll settings belong to both.
 */
import { LoopType } from '../../../../common/apps/task-document'
import { Disclosure } from '../../../ui'
import { getLoopTypeTitle } from '../../model/node-texts'
import { CodeField, LinesField, Notice, NumberField, numbered, SelectField, TextField } from '../fields'
import {
  CommonAdvancedScrollConfig,
  IframeField,
  type PanelProps,
  SCRIPT_WAIT_LABEL,
  XPathField,
} from '../shared-sections'

/**
 * Built once when the module loads, since no loop type depends on where the node lies.
 */
const LOOP_TYPES = Object.values(LoopType).map(value => ({ value, label: getLoopTypeTitle(value) }))

const PYTHON_NOTICE = `Python表达式循环说明：
· self.browser 是当前浏览器对象（Selenium API）
· self.myVar 是自定义全局变量
· self.outputParameters["字段名"] 是已提取字段的值
· 表达式返回值大于0或为真则继续循环，否则停止
· 执行大量代码可写 outside:myCode.py 读取外部文件
示例：self.myVar > 1`

/**
 * The split relies on the order of the numbers in LoopType, as do the bounds in ItemFields. A type
 * added on the wrong side of URL_LIST would get the wrong set of fields.
 */
export const LoopConfig = ({ node, step }: PanelProps) => (
  <>
    <IframeField />
    <SelectField name="loopType" label="循环类型" options={LOOP_TYPES} />
    {step.loopType <= LoopType.URL_LIST ? (
      <ItemFields node={node} step={step} />
    ) : (
      <CodeFields loopType={step.loopType} />
    )}
    <NumberField name="historyWait" label="历史记录回退后等待（秒）" tooltip="同标签页循环时回退等待时间" />
    <CommonAdvancedScrollConfig />
  </>
)

/**
 * Types up to UNFIXED_ELEMENT_LIST take one XPath, FIXED_ELEMENT_LIST takes a list of them, and
 * from TEXT_LIST on the lines are the items. SINGLE_ELEMENT repeats on one element, so it gets a
 * limit and an element to watch, while the others can skip their first items. For the exit
 * condition, `breakMode` 0 hides the code, 1 edits it as JavaScript and 2 as shell.
 */
const ItemFields = ({ node, step: { loopType, breakMode } }: PanelProps) => (
  <>
    {loopType <= LoopType.UNFIXED_ELEMENT_LIST && (
      <XPathField
        node={node}
        placeholder="循环里的XPath不能用@href或者text()这种写法，只能定位元素不能取属性值，建议直接在提取数据操作中选择节点类型和采集内容类型。"
      />
    )}
    {loopType === LoopType.FIXED_ELEMENT_LIST && (
      <LinesField
        name="pathList"
        label="XPath列表"
        rows={4}
        placeholder="每行一个XPath，循环里的XPath不能用@href或者text()这种写法，只能定位元素不能取属性值。"
      />
    )}
    {loopType >= LoopType.TEXT_LIST && (
      <LinesField
        name="textList"
        label="文本/网址列表"
        rows={4}
        placeholder='每行一个文本或网址。用~把一行分成几段：对于A~B，输入文字操作的索引为1时输入A，为2时输入B，为0时输入整行。用Field["字段名"]引用字段的值。'
      />
    )}
    {loopType === LoopType.SINGLE_ELEMENT ? (
      <>
        <NumberField name="exitCount" label="最多执行循环次数" tooltip="0代表无限循环直到找不到元素" />
        <TextField
          name="exitElement"
          label="检测元素内容不变化时退出"
          tooltip="填写元素XPath，当该元素内容不变化时退出循环"
          placeholder="/html/body/div[@class='content']"
        />
      </>
    ) : (
      <NumberField name="skipCount" label="跳过前几次循环" tooltip="如要跳过前2个循环则填写2" />
    )}
    <Disclosure title="自定义退出条件（高级）">
      <SelectField
        name="breakMode"
        label="退出条件模式"
        options={numbered('不设置', 'JavaScript返回值', '操作系统命令')}
      />
      {breakMode > 0 && (
        <>
          <CodeField
            name="breakCode"
            label="退出条件代码"
            description="返回值≤0或为假时退出循环"
            language={breakMode === 2 ? 'shell' : 'javascript'}
            placeholder="return document.querySelector('.next') !== null"
          />
          <NumberField name="breakCodeWaitTime" label="等待时间（秒）" />
        </>
      )}
    </Disclosure>
  </>
)

/**
 * Any type other than COMMAND_RESULT and PYTHON_EVAL is edited as JavaScript. Here the result of
 * the code keeps the loop going, whereas `breakCode` in ItemFields is an extra check on a loop
 * that has items.
 */
const CodeFields = ({ loopType }: { loopType: number }) => (
  <>
    <CodeField
      name="code"
      label="代码/脚本内容"
      language={
        loopType === LoopType.COMMAND_RESULT ? 'shell' : loopType === LoopType.PYTHON_EVAL ? 'python' : 'javascript'
      }
      placeholder="命令返回值大于0或为真则继续循环，否则停止循环。如：return document.body.scrollWidth > 1000 或 python D:/test.py，分别为JS命令和系统命令返回值示例。"
    />
    {loopType === LoopType.PYTHON_EVAL && <Notice>{PYTHON_NOTICE}</Notice>}
    <NumberField name="waitTime" label={SCRIPT_WAIT_LABEL} />
  </>
)

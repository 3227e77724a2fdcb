/*
 * Edits the condition under which one branch runs. The chosen `class` decides between a text to
 * look for, a script with its waiting time, or neither. It is read from `step` and not from the
 * form, so the fields follow a new choice once the changed step is handed in.
 */
import { ConditionClass as Test } from '../../../../common/apps/task-document'
import { getConditionTitle } from '../../model/node-texts'
import { CheckField, CodeField, LinesField, Notice, NumberField, SelectField } from '../fields'
import { type PanelProps, SCRIPT_WAIT_LABEL } from '../shared-sections'

/**
 * These conditions test the current item of a loop, so they are offered only to a node inside one.
 */
const ON_THE_ITEM: readonly number[] = [
  Test.LOOP_ITEM_CONTAINS_TEXT,
  Test.LOOP_ITEM_CONTAINS_ELEMENT,
  Test.LOOP_ITEM_JAVASCRIPT_RESULT,
]

const PYTHON_HELP = `根据Python代码的表达式值来判断条件是否满足，示例：
1. self.browser.find_element(By.CSS_SELECTOR, "body").text == "123"
2. self.myVar == 1
3. self.outputParameters["字段名"] == self.myVar
以上表达式返回值大于0或为真则执行此分支内操作，否则不执行。`

/**
 * `class` is a reserved word and cannot name a variable, hence `test`. The fields below compare
 * its number with bounds: above NONE and below JAVASCRIPT_RESULT asks for text, from
 * JAVASCRIPT_RESULT on for code. A new condition needs a number on the right side of these bounds.
 */
export function ConditionBranchConfig({ node, step: { class: test } }: PanelProps) {
  const tests = Object.values(Test)
    .filter(value => node.isInLoop || !ON_THE_ITEM.includes(value))
    .map(value => ({ value, label: getConditionTitle(value) }))
  // Switches both placeholders to the wording for an item, where the XPath is relative and a
  // script finds the item in arguments[0].
  const isOnItem = ON_THE_ITEM.includes(test)
  return (
    <>
      <CheckField name="iframe" label="在iframe内操作" />
      <SelectField name="class" label="条件类型" options={tests} />
      {test > Test.NONE && test < Test.JAVASCRIPT_RESULT && (
        <LinesField
          name="value"
          label="包含的文字/元素XPath"
          rows={3}
          placeholder={
            isOnItem
              ? '输入相对元素的xpath（如/div[2]/div[1]/img，检测当前循环项所有子孙元素是否存在img标签可写/*//img）'
              : undefined
          }
        />
      )}
      {test >= Test.JAVASCRIPT_RESULT && (
        <>
          <CodeField
            name="code"
            label="代码/脚本内容"
            language={test === Test.COMMAND_RESULT ? 'shell' : test === Test.PYTHON_EVAL ? 'python' : 'javascript'}
            placeholder={
              isOnItem
                ? '输入针对该循环项的JS命令，该循环项用arguments[0]表示，返回值大于0或为真则执行此分支内操作，否则不执行。如：return arguments[0].innerText.length > 5'
                : '命令返回值大于0或为真则执行此分支内操作，否则不执行。如：return document.body.scrollWidth > 1000'
            }
          />
          {test === Test.PYTHON_EVAL && <Notice>{PYTHON_HELP}</Notice>}
          <NumberField name="waitTime" label={SCRIPT_WAIT_LABEL} />
        </>
      )}
    </>
  )
}

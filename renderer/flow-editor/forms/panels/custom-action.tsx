/*
 * Shows the fields that fit the `codeMode` of a custom step. Two tables drive most of it:
 * LANGUAGES says which modes get a code box and the settings for its result, NOTICES which get an
 * explanation. Sending mail and the Python snippet have their own fields. The mode is read from
 * `step`, so the panel changes once a new choice has come back in it.
 */
import { CustomCodeMode as Mode } from '../../../../common/apps/task-document'
import type { CodeEditorProps } from '../../../shell/forms/code-editor'
import { PasswordInput } from '../../../ui'
import { getCodeModeTitle } from '../../model/node-texts'
import {
  CheckField,
  CodeField,
  LinesField,
  NO_YES,
  Notice,
  NumberField,
  SelectField,
  TextField,
  YES_NO,
} from '../fields'
import { TaskFlowField } from '../kit/task-flow-form'
import type { PanelProps } from '../shared-sections'

/**
 * These modes act on the current item or on the loop itself and would have nothing to work on
 * outside one.
 */
const ONLY_IN_LOOPS: readonly Mode[] = [Mode.LOOP_ITEM_JAVASCRIPT, Mode.EXIT_LOOP, Mode.SKIP_ITERATION]

/** The modes that run code and can keep what it returns. */
const LANGUAGES: Record<number, CodeEditorProps['language']> = {
  [Mode.RUN_JAVASCRIPT]: 'javascript',
  [Mode.RUN_SYSTEM_COMMAND]: 'shell',
  [Mode.LOOP_ITEM_JAVASCRIPT]: 'javascript',
  [Mode.PYTHON_EXEC]: 'python',
  [Mode.PYTHON_EVAL]: 'python',
}

/**
 * A mode without an entry gives undefined and draws no box. Line breaks in the texts matter,
 * because Notice keeps them.
 */
const NOTICES: Record<number, string> = {
  [Mode.PYTHON_EXEC]: `此选项为高级功能，可以直接用Python代码操纵正在运行中的浏览器及自定义执行环境变量，示例：
1. 用self.browser表示当前浏览器，如滚动到页面末尾：self.browser.find_element(By.CSS_SELECTOR, "body").send_keys(Keys.END)
2. 自定义全局变量：self.myVar = 1
3. 操纵全局变量：self.myVar = self.myVar + 1
4. 把字段值存入变量：self.myVar = self.outputParameters["字段名"]
如需把返回值记录为字段，请使用 eval 选项。`,
  [Mode.PYTHON_EVAL]: `此选项返回Python表达式的值，其他地方可以用Field["本操作名称"]引用它，示例：
1. 返回当前页面的文字：self.browser.find_element(By.CSS_SELECTOR, "body").text
2. 返回自定义全局变量：self.myVar
3. 条件判断：self.myVar == 1
注意：此模式不能对变量赋值，如需赋值请使用 exec 选项。`,
  [Mode.PAUSE]: '此操作可以暂停程序执行，直到手动长按键盘暂停/继续快捷键（默认：p键）后才继续执行',
  [Mode.REFRESH_PAGE]: '此操作可以刷新当前页面',
  [Mode.SEND_EMAIL]: '发送邮件配置（设置了密码注意不要轻易泄露任务文件）',
  [Mode.CLEAR_FIELDS]: '此操作可以清空所有字段值，如用于爬虫任务开始前清空所有字段值',
  [Mode.NEW_ROW]: '此操作可以生成新数据行，如用于爬虫任务设计时暂不生成数据行，等所有字段提取结束后统一生成新数据行',
}

/**
 * Unlike the options made by `numbered`, these are stored as words: choosing 整数 stores 'int'.
 */
const VALUE_TYPES = [
  { value: 'text', label: '文本' },
  { value: 'int', label: '整数（9位以内）' },
  { value: 'double', label: '浮点数' },
  { value: 'mediumText', label: '大文本（1万-100万）' },
  { value: 'datetime', label: '日期时间' },
  { value: 'date', label: '日期' },
  { value: 'time', label: '时间' },
  { value: 'varchar', label: '小文本（<50）' },
  { value: 'longText', label: '超大文本（>100万）' },
  { value: 'bigInt', label: '大整数（>9位）' },
]

export function CustomActionConfig({ node, step: { codeMode } }: PanelProps) {
  // PAUSE is not offered for choice, yet it keeps its entry in NOTICES, so a step that already has
  // this mode still shows its explanation. The modes for loops appear only when the node lies in
  // one.
  const modes = Object.values(Mode)
    .filter(mode => mode !== Mode.PAUSE && (node.isInLoop || !ONLY_IN_LOOPS.includes(mode)))
    .map(value => ({ value, label: getCodeModeTitle(value) }))
  // Undefined for a mode that is not in the table, which hides the code box and ResultFields
  // together. PYTHON_SNIPPET is left out of the table on that account: it gets its own box below,
  // without result settings. Both boxes are bound to the same `code` value.
  const language = LANGUAGES[codeMode]
  return (
    <>
      <CheckField name="iframe" label="操作在 iframe 中" />
      <SelectField name="codeMode" label="操作类型" options={modes} />
      {language && (
        <CodeField
          name="code"
          label="代码/脚本内容"
          language={language}
          placeholder="输入JS或系统命令，如：document.body.innerText = '1' 或 python D:/test.py，分别为JS命令和系统命令示例。如选择针对当前循环项的JS脚本，则循环项元素用arguments[0]表示，如arguments[0].style.color = 'blue'"
        />
      )}
      {NOTICES[codeMode] && <Notice>{NOTICES[codeMode]}</Notice>}
      {language && <ResultFields />}
      {codeMode === Mode.SEND_EMAIL && <EmailFields />}
      {codeMode === Mode.PYTHON_SNIPPET && (
        <CodeField name="code" label="Python代码" language="python" placeholder="在此输入要执行的Python代码段" />
      )}
    </>
  )
}

/**
 * The lists differ in which answer comes first, not in what is stored: 是 is 1 in each of them.
 */
const ResultFields = () => (
  <>
    <SelectField name="recordASField" label="记录返回值为字段" options={YES_NO} />
    <SelectField name="paraType" label="参数类型转换" options={VALUE_TYPES} />
    <SelectField name="clear" label="清空其他字段值" options={NO_YES} />
    <SelectField name="newLine" label="生成新数据行" options={YES_NO} />
    <NumberField name="waitTime" label="脚本等待时间（秒）" />
  </>
)

/**
 * The names are paths into one nested record. Entering 465 as the port stores it at
 * emailConfig.port and keeps the other keys, or makes the record if there is none. The form's
 * listener is told only the changed path, { emailConfig: { port: 465 } }, so one that put this in
 * place of the whole record would lose the host. The password uses TaskFlowField directly, since
 * none of the ready rows holds a PasswordInput.
 */
const EmailFields = () => (
  <>
    <TextField name={['emailConfig', 'host']} label="SMTP服务器主机" placeholder="smtp.example.com" />
    <NumberField name={['emailConfig', 'port']} label="邮件服务器端口" placeholder="465" />
    <TextField name={['emailConfig', 'username']} label="发件人邮箱用户名" placeholder="name@example.com" />
    <TaskFlowField name={['emailConfig', 'password']} label="发件人邮箱密码/授权码">
      <PasswordInput placeholder="多数邮箱服务器为授权码" />
    </TaskFlowField>
    <TextField name={['emailConfig', 'to']} label="收件人邮箱地址" placeholder="多个收件人用英文逗号隔开" />
    <TextField name={['emailConfig', 'subject']} label="邮件主题" placeholder="邮件主题" />
    <LinesField name={['emailConfig', 'content']} label="邮件内容" placeholder="邮件内容" rows={3} />
  </>
)

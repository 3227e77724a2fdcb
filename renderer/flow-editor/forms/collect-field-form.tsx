/*
 * Draws the form for one extracted field and hands each change straight to the parent, which owns
 * the field. The form holds a copy filled up with defaults, and an effect loads it again when the
 * field object changes. Which inputs appear depends on the content type, the node type and the
 * relative setting; these are read from the field and not from the form, so a choice takes effect
 * here once the parent has stored it. Constant, attribute name and code share the one JS property,
 * shown under a different label for each kind.
 */
import { useEffect } from 'react'
import { readStep } from '../../../common/apps/flow-steps'
import type { CollectDataParam, TaskFlowNode } from '../../../common/apps/task-document'
import type { CodeEditorProps } from '../../shell/forms/code-editor'
import { Disclosure } from '../../ui'
import { flowStore } from '../model/flow-store'
import {
  CheckField,
  CodeField,
  LinesField,
  NO_YES,
  NumberField,
  numbered,
  SelectField,
  ShownXPath,
  TextField,
  YES_NO,
} from './fields'
import type { FormValues } from './kit/form-instance'
import { TaskFlowForm, useTaskFlowForm } from './kit/task-flow-form'
import { REPLACING_EXAMPLE } from './shared-sections'
import { ParamXPathsViewer } from './xpath-candidates'

/**
 * A choice is stored as its position, counted from 0, so inserting or moving an entry would change
 * the meaning of fields already saved. New kinds belong at the end.
 */
const CONTENT_TYPES = numbered(
  '文本（包括子元素）',
  '文本（不包括子元素）',
  'innerHTML',
  'outerHTML',
  '背景图片地址',
  '页面网址',
  '页面标题',
  '元素截图',
  'OCR识别文字',
  '（针对该元素的）JavaScript代码返回值（需以return 开头）',
  '当前选择框选中的选项值',
  '当前选择框选中的选项文本',
  '系统命令返回值',
  '执行环境下的Python表达式值（eval操作）',
  '元素的属性值',
  '常量字符串',
)
/**
 * This and CONSTANT are the positions of the last two entries above. Together with the keys of
 * LANGUAGES they must stay in step with that list.
 */
const ATTRIBUTE = 14
const CONSTANT = 15
/** The content types that are the result of code. */
const LANGUAGES: Record<number, CodeEditorProps['language']> = { 9: 'javascript', 12: 'shell', 13: 'python' }

/**
 * Stored by position too: 0 is the plain node that createField starts with.
 */
const NODE_TYPES = numbered('普通节点', '链接文本', '链接地址', '表单值', '图片地址')
/**
 * The position of the picture address in NODE_TYPES, the one kind that offers to download the
 * picture as well.
 */
const PICTURE = 4

/**
 * Unlike the two lists above, these are stored by their value, so their order can change without
 * affecting saved fields.
 */
const VALUE_TYPES = [
  { value: 'text', label: '文本（单个值长度预估超过1万请选择大文本）' },
  { value: 'varchar', label: '小文本（单个值长度小于50）' },
  { value: 'mediumText', label: '大文本（单个值长度超过1万低于100万）' },
  { value: 'longText', label: '超大文本（单个值长度超过100万）' },
  { value: 'int', label: '整数（位数在9位以内）' },
  { value: 'bigInt', label: '大整数（位数超过9位）' },
  { value: 'double', label: '浮点数（小数）' },
  { value: 'datetime', label: '日期时间' },
  { value: 'date', label: '日期' },
  { value: 'time', label: '时间' },
]

const SCRIPT_WAIT = '最长等待脚本执行时间（0代表无限等待）'

/**
 * Builds a complete field that reads the text of a plain node, child elements included. Being a
 * function, it gives each field arrays of its own, so two fields don't share their candidates or
 * examples. valuesOf takes its defaults from here as well, so a property added here also shows up
 * for fields saved without it.
 */
export const createField = (name: string): CollectDataParam => ({
  nodeType: 0,
  contentType: 0,
  relative: false,
  name,
  desc: '',
  iframe: false,
  extractType: 0,
  relativeXPath: '',
  recordASField: 1,
  allXPaths: [],
  exampleValues: [{ num: 0, value: '' }],
  default: '',
  beforeJS: '',
  beforeJSWaitTime: 0,
  JS: '',
  JSWaitTime: 0,
  afterJS: '',
  afterJSWaitTime: 0,
  downloadPic: 0,
  paraType: 'text',
  splitLine: 0,
})

/**
 * The field is spread last, so its own values win and the defaults fill only what it lacks. A
 * property that is present but undefined still hides its default.
 */
const valuesOf = (field: CollectDataParam) => ({ ...createField(''), ...field })

interface CollectFieldFormProps {
  node: TaskFlowNode
  field: CollectDataParam
  /**
   * Gets the changed values, which the parent lays over the field as it stands.
   */
  onChange: (changes: FormValues) => void
}

/** One field of a step that extracts data. */
export function CollectFieldForm({ node, field, onChange }: CollectFieldFormProps) {
  const form = useTaskFlowForm(() => valuesOf(field))
  // The parent keys this form by row index, so it stays mounted while the same row is selected.
  // Without the effect, a field replaced under that index would leave the old values in the
  // inputs.
  useEffect(() => form.setFieldsValue(valuesOf(field)), [form, field])
  // Taken from the filled-up values, so a field saved without a content type or node type still
  // leads to the right inputs.
  const { name, relative, relativeXPath, allXPaths, contentType, nodeType } = valuesOf(field)
  // Looked up for a relative field alone, to show the full path: a loop at /html/body/div[1] and a
  // field path of /a read as /html/body/div[1]/a. Without a loop the field's path is shown by
  // itself.
  const loop = relative ? flowStore.getTrialRunParentNode(node) : null
  return (
    <TaskFlowForm form={form} onValuesChange={onChange} className="border-t pt-4">
      <h3 className="truncate">
        当前编辑字段：<strong className="font-semibold">{name}</strong>
      </h3>
      <TextField name="name" label="字段名" />
      {(node.isInLoop || relative) && (
        <CheckField
          name="relative"
          label="使用相对循环内的XPath"
          tooltip="相对XPATH写法：以/开头，如循环项XPATH为/html/body/div[1]，您的输入为/*[@id='tab-customer']，则最终寻址的xpath为：/html/body/div[1]/*[@id='tab-customer']"
        />
      )}
      {!relative && <CheckField name="iframe" label="元素在iframe内" />}
      <LinesField
        name="relativeXPath"
        label="XPath"
        placeholder="如果要写相对循环内的xpath，可以写如*../div[1]即匹配当前循环元素的父元素的第一个div子元素"
      />
      <ParamXPathsViewer
        candidates={allXPaths}
        current={relativeXPath}
        onSelect={xpath => form.setFieldValue('relativeXPath', xpath)}
      />
      <ShownXPath
        label="任务运行时最终定位的本字段XPath"
        xpath={(loop ? readStep(loop).xpath : '') + (relativeXPath ?? '')}
      />
      <Disclosure title="自定义JS脚本">
        <CodeField name="beforeJS" label="提取该元素数据前执行JavaScript脚本" placeholder={REPLACING_EXAMPLE} />
        <NumberField name="beforeJSWaitTime" label={SCRIPT_WAIT} />
        <CodeField
          name="afterJS"
          label="提取该元素数据后执行JavaScript脚本"
          placeholder="该元素用arguments[0]来表示，示例JS代码：arguments[0].click()即点击此元素"
        />
        <NumberField name="afterJSWaitTime" label={SCRIPT_WAIT} />
      </Disclosure>
      <SelectField name="contentType" label="采集内容类型" options={CONTENT_TYPES} />
      {contentType === CONSTANT && <TextField name="JS" label="常量字符串" placeholder="此字段类型通常作为备注使用" />}
      {contentType === ATTRIBUTE && (
        <TextField
          name="JS"
          label="属性名称"
          placeholder="属性名称，如class表示当前元素的class属性值，即元素所拥有的类名"
        />
      )}
      {LANGUAGES[contentType] && (
        <>
          <CodeField
            name="JS"
            label="JavaScript/系统命令/Python代码"
            language={LANGUAGES[contentType]}
            placeholder='该元素用arguments[0]来表示，示例JS代码：return arguments[0].innerText + "元"，即返回元素的文字并在后面加上“元”。'
          />
          <NumberField name="JSWaitTime" label={SCRIPT_WAIT} />
        </>
      )}
      <SelectField name="nodeType" label="节点类型" options={NODE_TYPES} />
      {nodeType === PICTURE && (
        <SelectField name="downloadPic" label="提取图片地址后是否同时下载图片" options={NO_YES} />
      )}
      <SelectField name="paraType" label="参数类型转换为（用于Excel和数据库）" options={VALUE_TYPES} />
      <TextField name="default" label="元素找不到时的值" />
      <SelectField name="splitLine" label="是否将内容换行（长文章采集想要换行时设置）" options={NO_YES} />
      <SelectField
        name="recordASField"
        label="是否保存该字段（只想把此字段当变量而不想保存时可选否）"
        options={YES_NO}
      />
      <LinesField name="desc" label="参数描述" />
    </TaskFlowForm>
  )
}

/*
 * Lists the settings of a click, from the element to the waits and the shared script and scroll
 * sections.
 */
import { NumberField, numbered, SelectField, YES_NO } from '../fields'
import { CommonAdvancedJSConfig, CommonAdvancedScrollConfig, ElementFields, type PanelProps } from '../shared-sections'

/**
 * The choices are stored by place: a double click is `clickWay` 2, and cancelling a dialog is
 * `alertHandleType` 2.
 */
export const ClickElementConfig = (props: PanelProps) => (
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

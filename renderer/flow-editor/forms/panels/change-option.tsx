/*
 * Lays out the settings for switching to another option. With `useLoop` on, the mode and its value
 * give way to an index into the loop's text.
 */
import { NumberField, numbered, SelectField, TextField } from '../fields'
import { IframeField, type PanelProps, UseLoopField, XPathField } from '../shared-sections'

/**
 * Mode 0 goes to the next option and needs no value, so `optionValue` shows for 1 to 3 only.
 */
const OPTION_MODES = numbered('切换到下一个选项', '按索引切换', '按选项值切换', '按选项文本切换')

export const ChangeOptionConfig = ({ node, step }: PanelProps) => (
  <>
    <IframeField />
    <UseLoopField node={node} step={step} label="使用循环内的索引值" />
    {node.isInLoop && step.useLoop && (
      <NumberField name="index" label="相对循环内文本索引值" tooltip="0表示使用整个循环文本，>0表示按~分割后的索引" />
    )}
    <XPathField node={node} />
    {!step.useLoop && <SelectField name="optionMode" label="切换模式" options={OPTION_MODES} />}
    {!step.useLoop && step.optionMode !== 0 && (
      <TextField name="optionValue" label="设定值" placeholder="不适用于切换到下一个选项模式" />
    )}
  </>
)

/*
 * Lays out the settings for typing text into an element. With `useLoop` on, the text comes from
 * the loop, so the box for it is hidden.
 */
import { LinesField, NumberField } from '../fields'
import { CommonAdvancedJSConfig, IframeField, type PanelProps, UseLoopField, XPathField } from '../shared-sections'

export const InputTextConfig = ({ node, step }: PanelProps) => (
  <>
    <UseLoopField node={node} step={step} label="使用循环中的文本" />
    <IframeField />
    {!step.useLoop && <LinesField name="value" label="输入内容" />}
    <NumberField name="index" label="输入框索引" />
    <XPathField node={node} />
    <CommonAdvancedJSConfig />
  </>
)

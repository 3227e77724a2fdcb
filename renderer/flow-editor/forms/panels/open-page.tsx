/*
 * Lays out the settings for opening pages. With `useLoop` on, the address comes from the loop and
 * the list is hidden.
 */
import { LinesField, NumberField } from '../fields'
import { CommonAdvancedScrollConfig, type PanelProps, UseLoopField } from '../shared-sections'

export const OpenPageConfig = ({ node, step }: PanelProps) => (
  <>
    <UseLoopField node={node} step={step} label="使用循环中的链接" />
    {!step.useLoop && <LinesField name="links" label="网址列表（每行一个）" rows={3} />}
    <NumberField name="maxWaitTime" label="页面加载最长等待时间" />
    <CommonAdvancedScrollConfig />
  </>
)

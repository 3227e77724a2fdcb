import { X } from 'lucide-react'
import { useEffect } from 'react'
import { readStep } from '../../../common/apps/flow-steps'
import type { TaskFlowNode } from '../../../common/apps/task-document'
import { createDefaultParameters } from '../../../common/apps/task-graph'
import { usePageState } from '../../shell/stores/page-store'
import { IconButton } from '../../ui'
import { flowStore, selectedNodeOf } from '../model/flow-store'
import { getLoopTypeTitle } from '../model/node-texts'
import { editorOf } from '../step-editors'
import { TextField } from './fields'
import type { FormValues } from './kit/form-instance'
import { TaskFlowForm, useTaskFlowForm } from './kit/task-flow-form'
import { CommonAdvancedConfig } from './shared-sections'

/** With its distance from the window's edge. */
export const CONFIG_PANEL_WIDTH = 412

/** The form of the selected step, over the canvas. Each change goes into the step at once, unchecked. */
export function ConfigPanel() {
  const node = usePageState(flowStore, selectedNodeOf)
  if (!node || node.index === 0) return null
  return (
    <div className="pointer-events-none absolute inset-y-3 right-0 z-10 pr-3" style={{ width: CONFIG_PANEL_WIDTH }}>
      <section
        aria-label="节点配置"
        className="pointer-events-auto flex max-h-full flex-col rounded-xl border bg-background shadow-layer"
      >
        <header className="flex h-11 shrink-0 items-center justify-between border-b pr-2 pl-4">
          <h2 className="font-semibold text-base">节点配置</h2>
          <IconButton label="关闭" icon={<X />} onClick={() => flowStore.setSelectedNode(null)} />
        </header>
        <NodeForm key={node.uid} node={node} />
      </section>
    </div>
  )
}

/** What an older node lacks is shown as a run takes it, but isn't written into it. */
const valuesOf = ({ option, parameters, title }: TaskFlowNode): FormValues => ({
  ...createDefaultParameters(option),
  ...parameters,
  title,
})

function NodeForm({ node }: { node: TaskFlowNode }) {
  const form = useTaskFlowForm(() => valuesOf(node))
  const formVersion = usePageState(flowStore, state => state.formVersion)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the form knows of its own changes.
  useEffect(() => form.setFieldsValue(valuesOf(node)), [formVersion])

  const write = (changed: FormValues, values: FormValues) => {
    for (const key of Object.keys(changed)) {
      // From all values, so that a record such as the mail settings is written whole.
      if (key === 'title') flowStore.updateNodeTitle(node.index, String(values.title))
      else flowStore.updateNodeParameters(node.index, { [key]: values[key] })
      if (key === 'loopType') form.setFieldValue('title', getLoopTypeTitle(Number(values.loopType)))
    }
  }
  const { Form } = editorOf(node.option)
  return (
    <div className="relative min-h-0 overflow-y-auto p-4">
      <TaskFlowForm form={form} onValuesChange={write}>
        <TextField name="title" label="操作名称" />
        {Form && <Form node={node} step={readStep(node)} />}
        <CommonAdvancedConfig />
      </TaskFlowForm>
    </div>
  )
}

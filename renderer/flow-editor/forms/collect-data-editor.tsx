/*
 * Edits the fields of a step that extracts data: a table adds, selects, marks, deletes and
 * reorders them, and a form below it edits the selected one. The flow store owns both the list,
 * kept in the node's params, and the index of the selected row; the component has no state of its
 * own. Because the selection is an index while rows can move, adding, deleting and swapping go
 * through one function that writes the list and then finds the edited field's new index. Changes
 * from the form replace a single entry and leave the index alone.
 */
import { ArrowDown, ArrowUp, Pencil, Plus, Trash2, ZoomIn } from 'lucide-react'
import { TrialType } from '../../../common/apps/designer-messages'
import { OptionType } from '../../../common/apps/task-document'
import { usePageState } from '../../shell/stores/page-store'
import { Button, Checkbox, DataTable, IconButton } from '../../ui'
import { flowStore } from '../model/flow-store'
import { exampleOf, fieldNamesOf, fieldsOf, freeName } from '../model/node-rules'
import { wsStore } from '../picker/picker-link'
import { CollectFieldForm, createField } from './collect-field-form'
import { Notice } from './fields'
import type { PanelProps } from './shared-sections'

export function CollectDataFieldEditor({ node, step }: PanelProps) {
  const selected = usePageState(flowStore, state => state.selectedParamIndex)
  const fields = fieldsOf(node)
  // An index past the end gives undefined, and the form is then not drawn.
  const field = selected === null ? undefined : fields[selected]
  const update = (changes: Record<string, unknown>) => flowStore.updateNodeParameters(node.index, changes)

  /** The field that is being edited stays so, wherever it goes. */
  const arrange = (params: typeof fields, edited = field) => {
    // The list goes first, so the new index is set against the list it was computed from. The
    // lookup is by identity, so callers must pass on the same field objects and not copies. With
    // row 2 being edited, deleting row 0 moves the selection to 1, and deleting row 2 clears it.
    update({ params })
    flowStore.setSelectedParam(edited && params.includes(edited) ? params.indexOf(edited) : null)
  }
  const add = () => {
    // The names in use are gathered from the whole node list and not just from this step. With
    // three fields here, freeName is given 4 as its number.
    const added = createField(freeName('字段', fields.length + 1, fieldNamesOf(flowStore.state.nodeList)))
    // Passing the new field as the edited one selects it, which opens its form at once.
    arrange([...fields, added], added)
  }
  // Needs a row at place and one after it. For a, b, c and place 1, the slice b, c is reversed and
  // put back, giving a, c, b. Moving a row up is the same swap, started from the row above.
  const swapWithNext = (place: number) =>
    arrange(fields.toSpliced(place, 2, ...fields.slice(place, place + 2).reverse()))
  // Sends a copy of the node that is switched to a single field, with its position in the
  // parameters. The node in the store keeps its own option and parameters.
  const mark = (index: number) =>
    wsStore.trialRun(
      { ...node, option: OptionType.SINGLE_PARAM, parameters: { ...node.parameters, index } },
      TrialType.MARK,
    )

  return (
    <>
      <div className="flex gap-6">
        <Checkbox checked={step.clear === 1} onCheckedChange={on => update({ clear: Number(on) })}>
          清空其他字段数据
        </Checkbox>
        <Checkbox checked={step.newLine === 1} onCheckedChange={on => update({ newLine: Number(on) })}>
          生成新行
        </Checkbox>
      </div>
      <Notice>提示：点击字段的“修改”选项可切换当前编辑的字段</Notice>
      <Button variant="primary" size="sm" className="self-start" icon={<Plus />} onClick={add}>
        新增字段
      </Button>
      <DataTable
        label="字段"
        rows={fields.map((entry, place) => ({ entry, place }))}
        rowKey={({ place }) => String(place)}
        isRowSelected={({ place }) => place === selected}
        empty={<p className="py-4 text-center text-muted-foreground">暂无数据</p>}
        columns={[
          { key: 'name', title: '字段名', width: 88, render: ({ entry }) => String(entry.name ?? '') },
          { key: 'example', title: '示例值', width: 104, render: ({ entry }) => exampleOf(entry) || '-' },
          {
            key: 'actions',
            title: '操作',
            width: 148,
            // The buttons act by position. Disabling "up" on the first row and "down" on the last
            // keeps swapWithNext inside the list.
            render: ({ place }) => (
              <div className="flex">
                <IconButton
                  size="xs"
                  label="修改"
                  icon={<Pencil />}
                  onClick={() => flowStore.setSelectedParam(place)}
                />
                <IconButton size="xs" label="标记此字段元素" icon={<ZoomIn />} onClick={() => mark(place)} />
                <IconButton
                  size="xs"
                  label="删除"
                  icon={<Trash2 className="text-destructive" />}
                  onClick={() => arrange(fields.toSpliced(place, 1))}
                />
                <IconButton
                  size="xs"
                  label="上移"
                  icon={<ArrowUp />}
                  disabled={place === 0}
                  onClick={() => swapWithNext(place - 1)}
                />
                <IconButton
                  size="xs"
                  label="下移"
                  icon={<ArrowDown />}
                  disabled={place === fields.length - 1}
                  onClick={() => swapWithNext(place)}
                />
              </div>
            ),
          },
        ]}
      />
      {field && selected !== null && (
        <CollectFieldForm
          key={selected}
          node={node}
          field={field}
          onChange={changes => update({ params: fields.with(selected, { ...field, ...changes }) })}
        />
      )}
    </>
  )
}

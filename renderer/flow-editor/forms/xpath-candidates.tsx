/*
 * Offers the stored alternatives to a step's XPath and puts the chosen one into the form.
 * ParamXPathsViewer only draws the list and reports a click; AllXPathsViewer ties it to the node
 * and the form.
 */
import type { TaskFlowNode } from '../../../common/apps/task-document'
import { Badge, cn, Disclosure } from '../../ui'
import { useTaskFlowFormInstance } from './kit/task-flow-form'

interface ParamXPathsViewerProps {
  /** As they are stored. */
  candidates: unknown
  /**
   * Compared strictly with each text. A match is marked and cannot be clicked, and so are its
   * repeats.
   */
  current: unknown
  onSelect: (xpath: string) => void
}

/** The other ways to the same element that the picker has found. */
export function ParamXPathsViewer({ candidates, current, onSelect }: ParamXPathsViewerProps) {
  // The stored value has no certain type, so anything but a filled list draws nothing.
  if (!Array.isArray(candidates) || candidates.length === 0) return null
  return (
    <Disclosure title={`其他等价 XPath（共 ${candidates.length} 条）`}>
      <div className="-mt-1 flex flex-col gap-0.5">
        {candidates.map(String).map((xpath, place) => (
          <button
            // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes, and may repeat a text.
            key={place}
            type="button"
            disabled={xpath === current}
            onClick={() => onSelect(xpath)}
            className={cn(
              'flex items-start justify-between gap-2 rounded-md px-2 py-1.5 text-left',
              xpath === current ? 'bg-brand/6' : 'hover:bg-hover',
            )}
          >
            <span className="min-w-0 pt-px font-mono text-xs">{xpath}</span>
            <Badge tone={xpath === current ? 'brand' : 'outline'}>{xpath === current ? '当前' : '切换'}</Badge>
          </button>
        ))}
      </div>
    </Disclosure>
  )
}

/**
 * The candidates and the current mark come from the node, but a choice goes to the form.
 * `setFieldValue` notifies by default, so it counts as an edit by the user and reaches the form's
 * listener; the mark moves once the node holds the new `xpath`.
 */
export function AllXPathsViewer({ node: { parameters } }: { node: TaskFlowNode }) {
  const form = useTaskFlowFormInstance()
  return (
    <ParamXPathsViewer
      candidates={parameters.allXPaths}
      current={parameters.xpath}
      onSelect={xpath => form.setFieldValue('xpath', xpath)}
    />
  )
}

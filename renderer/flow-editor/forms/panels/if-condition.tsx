/*
 * Shows how many branches a condition has and adds one. It has no fields: the button changes the
 * flow through flowStore, past the form.
 */
import { Plus } from 'lucide-react'
import { Button } from '../../../ui'
import { flowStore } from '../../model/flow-store'
import { Notice } from '../fields'
import type { PanelProps } from '../shared-sections'

/**
 * `node.sequence` is counted as one entry for each branch.
 */
export const IfConditionConfig = ({ node }: PanelProps) => (
  <>
    <Notice>分支从左到右依次判断</Notice>
    <p>
      当前分支数: <strong className="font-semibold">{node.sequence.length}</strong>
    </p>
    <Button className="border-dashed" icon={<Plus />} onClick={() => flowStore.addConditionBranch(node.index)}>
      添加新分支
    </Button>
  </>
)

/*
 * Wraps the shared multi-select so that its options come from the labels in the library, while the
 * value and its handler stay with the caller.
 */
import { useMemo } from 'react'
import type { KnowledgeOverview } from '../../../common/knowledge/records'
import { MultiSelect, type MultiSelectProps } from '../../shell/forms/multi-select'
import { knowledgeMetadataSelectOptions } from './labels'

/**
 * The options are left out because they are computed from library. A null library offers none.
 */
type LabelSelectProps = Omit<MultiSelectProps, 'options'> & { library: KnowledgeOverview | null }

/** Offers the labels that the library has, and takes new ones. */
export function LabelSelect({ library, ...select }: LabelSelectProps) {
  // Walks all sources and documents, so it is redone when library changes and not on a redraw.
  const options = useMemo(() => knowledgeMetadataSelectOptions(library), [library])
  return (
    <MultiSelect
      {...select}
      creatable
      options={options}
      placeholder="选择已有标签，或输入自定义标签"
      searchPlaceholder="搜索或创建标签..."
      emptyText="没有匹配的标签"
    />
  )
}

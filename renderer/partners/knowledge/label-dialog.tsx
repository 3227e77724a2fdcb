/*
 * Lets the user choose labels, either for one file that is in the library or, when no source is
 * given, for files about to be imported. The choice stays in local state until submit, which hands
 * it to saveLabels or importFiles.
 */
import { useState } from 'react'
import type { KnowledgeSourceRow } from '../../../common/knowledge/records'
import { uniqueValues } from '../../shell/forms/selection'
import { usePageState } from '../../shell/stores/page-store'
import { EllipsisText, FormRow } from '../../ui'
import { FormDialog } from '../form-dialog'
import type { KnowledgeStore } from './knowledge-store'
import { LabelSelect } from './label-select'
import { knowledgeLabelValues } from './labels'

/** The labels of a file, or without one those of the files that are imported next. */
export function KnowledgeMetadataDialog({ store, source }: { store: KnowledgeStore; source?: KnowledgeSourceRow }) {
  const { library, saving } = usePageState(store)
  // The initializer runs on mount alone, so a later change of source does not reset the choice.
  // Passing an empty object covers the import case, where there are no labels or tags to start
  // from.
  const [labels, setLabels] = useState(() => knowledgeLabelValues(source ?? {}))
  return (
    <FormDialog
      title={source ? <EllipsisText>{`编辑标签：${source.title}`}</EllipsisText> : '设置导入标签'}
      submitLabel={source ? '保存标签' : '选择文件'}
      busy={saving}
      onClose={store.closeDialog}
      onSubmit={() => (source ? store.saveLabels(source.id, labels) : store.importFiles(labels))}
    >
      <FormRow label="资料标签">
        <LabelSelect
          library={library}
          value={labels}
          disabled={saving}
          onValueChange={values => setLabels(uniqueValues(values))}
        />
      </FormRow>
    </FormDialog>
  )
}

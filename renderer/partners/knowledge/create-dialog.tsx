/*
 * Asks for one name, be it for a new document, a new folder or an existing folder; `naming.mode`
 * picks the texts and the initial value. Submitting gives the tidied name to the store, or shows
 * the error when nothing is left of it.
 */
import { useState } from 'react'
import { FormRow, Input } from '../../ui'
import { FormDialog } from '../form-dialog'
import { tidyName } from './document/document-draft'
import type { KnowledgeNaming, KnowledgeStore } from './knowledge-store'

const FOLDER = { label: '文件夹名称', example: '例如：运营资料', missing: '请输入文件夹名称' }
const TEXTS = {
  'create-document': {
    title: '新建文件',
    submit: '创建',
    label: '文件名',
    example: '例如：产品 FAQ',
    missing: '请输入文件名',
  },
  'create-folder': { title: '新建文件夹', submit: '创建', ...FOLDER },
  'rename-folder': { title: '重命名文件夹', submit: '保存', ...FOLDER },
}

interface KnowledgeCreateDialogProps {
  store: KnowledgeStore
  naming: KnowledgeNaming
  saving: boolean
}

export function KnowledgeCreateDialog({ store, naming, saving }: KnowledgeCreateDialogProps) {
  const texts = TEXTS[naming.mode]
  // Read at mounting only; a different `naming` needs a new mount.
  const [typed, setTyped] = useState(naming.mode === 'rename-folder' ? naming.folder.name : '')
  // Holds the error back until the first submit without a name.
  const [checked, setChecked] = useState(false)
  // `' a  b '` is saved as `'a b'`, and blanks alone count as missing.
  const name = tidyName(typed)
  return (
    <FormDialog
      title={texts.title}
      width={420}
      submitLabel={texts.submit}
      busy={saving}
      onClose={store.closeDialog}
      onSubmit={() => (name ? store.saveName(naming, name) : setChecked(true))}
    >
      <FormRow label={texts.label} error={checked && !name && texts.missing}>
        <Input
          value={typed}
          placeholder={texts.example}
          readOnly={saving}
          onChange={event => setTyped(event.target.value)}
        />
      </FormRow>
    </FormDialog>
  )
}

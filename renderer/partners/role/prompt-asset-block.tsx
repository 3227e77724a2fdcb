import { Pencil, Save } from 'lucide-react'
import { useState } from 'react'
import { Button, ScrollArea, Textarea } from '../../ui'
import { EmptyNote, RoleSection } from './role-section'

/** By `draftKey`. Whoever leaves the page in the middle of a text finds it there again. */
const drafts = new Map<string, string>()

interface PromptAssetBlockProps {
  /** Names the text among those of all partners. */
  draftKey: string
  title: string
  description: string
  content: string
  canEdit: boolean
  saving: boolean
  onSave: (content: string) => Promise<boolean>
}

/** One text of the role. What is being written stays, whatever else changes meanwhile. */
export function PromptAssetBlock({
  draftKey,
  title,
  description,
  content,
  canEdit,
  saving,
  onSave,
}: PromptAssetBlockProps) {
  const [draft, setDraft] = useState(() => drafts.get(draftKey))
  const [wasOpened, setWasOpened] = useState(false)
  const editing = draft !== undefined
  const change = (text: string) => {
    drafts.set(draftKey, text)
    setDraft(text)
  }
  const close = () => {
    drafts.delete(draftKey)
    setDraft(undefined)
  }
  const editOrSave = async () => {
    if (editing) {
      if (await onSave(draft)) close()
    } else {
      setWasOpened(true)
      setDraft(content)
    }
  }
  return (
    <RoleSection
      title={title}
      description={description}
      actions={
        <>
          {editing && (
            <Button size="sm" disabled={saving} onClick={close}>
              取消
            </Button>
          )}
          {/* One button for both, so that it keeps the focus after a save. */}
          <Button
            size="sm"
            variant={editing ? 'primary' : 'plain'}
            icon={editing ? <Save /> : <Pencil />}
            disabled={!canEdit}
            loading={saving}
            onClick={editOrSave}
          >
            {editing ? '保存' : '编辑'}
          </Button>
        </>
      }
    >
      {editing ? (
        <Textarea
          autoFocus={wasOpened}
          aria-label={title}
          rows={8}
          className="max-h-[60vh]"
          value={draft}
          readOnly={saving}
          onChange={event => change(event.target.value)}
        />
      ) : content ? (
        <ScrollArea
          label={`${title}内容`}
          className="wrap-anywhere max-h-64 whitespace-pre-wrap rounded-lg bg-foreground-3 px-3.5 py-3"
        >
          {content}
        </ScrollArea>
      ) : (
        <EmptyNote>暂未填写</EmptyNote>
      )}
    </RoleSection>
  )
}

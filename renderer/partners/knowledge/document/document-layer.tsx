/*
 * Puts an open session on the screen, with the head and the block editor in one dialog. The text
 * enters the editor once and afterwards flows only from the editor to the session, which is also
 * told to save when the window loses focus, is hidden or goes away.
 */
import { useEffect, useRef, useState } from 'react'
import type { KnowledgeOverview } from '../../../../common/knowledge/records'
import { usePageState } from '../../../shell/stores/page-store'
import { Dialog } from '../../../ui'
import { KnowledgeBlockEditor, type KnowledgeEditorHandle } from '../editor/knowledge-block-editor'
import { KnowledgeDocumentShell } from './document-frame'
import type { KnowledgeDocumentSession } from './document-session'

interface KnowledgeDocumentLayerProps {
  session: KnowledgeDocumentSession
  library: KnowledgeOverview | null
  onClose: () => void
}

/** One dialog in two sizes: a second one would build the editor anew, without cursor and undo steps. */
export function KnowledgeDocumentLayer({ session, library, onClose }: KnowledgeDocumentLayerProps) {
  const [immersive, setImmersive] = useState(false)
  // Keeps the draft of the first render. The session replaces its draft as it reads the editor,
  // and that text need not come back.
  const [content] = useState(session.state.draft)
  const busy = usePageState(session, ({ syncing, closing }) => syncing || closing)
  // Also lets Escape close an open slash menu first, leaving the dialog open.
  const editor = useRef<KnowledgeEditorHandle>(null)
  useEffect(() => {
    // One abort removes all the listeners, even the arrow function that has no name.
    const life = new AbortController()
    const options = { signal: life.signal }
    // `pagehide` alone is too late for a long text.
    window.addEventListener('blur', session.leave, options)
    // One departure can fire several of these; the session queues them, and a save that finds
    // nothing new sends nothing.
    window.addEventListener('pagehide', session.leave, options)
    document.addEventListener('visibilitychange', () => document.hidden && session.leave(), options)
    return () => life.abort()
  }, [session])

  return (
    <Dialog
      open
      onOpenChange={onClose}
      title="编辑知识文件"
      hiddenTitle
      closeButton={false}
      width={1200}
      height="85vh"
      fullWindow={immersive}
      busy={busy}
      bodyClassName="flex flex-col overflow-hidden p-0"
      focusAtOpening={() => editor.current?.focus()}
      onEscapeKeyDown={event => editor.current?.closeSlashMenu() && event.preventDefault()}
    >
      <KnowledgeDocumentShell
        session={session}
        library={library}
        immersive={immersive}
        onImmersiveChange={setImmersive}
        onClose={onClose}
      />
      <KnowledgeBlockEditor ref={editor} content={content} readOnly={busy} onChange={session.contentChanged} />
    </Dialog>
  )
}

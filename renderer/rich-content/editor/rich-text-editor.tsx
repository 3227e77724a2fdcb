/*
 * Shows Markdown either as formatted text alone or as a source editor with a preview beside it. In
 * the split form the CodeMirror view owns the text: typing, toolbar edits and uploaded pictures
 * become its transactions, and its change callback copies the result into React state for the
 * preview and on to the host's `onChange`. Nothing flows back from that state into the editor. The
 * view is loaded after mounting and reaches current props through a ref.
 */
import type { EditorView } from '@codemirror/view'
import { type MouseEvent, useDeferredValue, useEffect, useRef, useState } from 'react'
import { pageGlobals } from '../../shell/bridge/bridge'
import { appToast } from '../../shell/feedback/toast'
import { cn, fieldFocusInside } from '../../ui'
import { Markdown } from '../markdown/markdown'
import { FullscreenOverlayBase } from '../overlays/fullscreen-overlay-base'
import { EditorToolbar } from './editor-toolbar'
import { appendBlock, type MarkdownEdit } from './markdown-edits'
import { imageReferences, uploadImages } from './upload-images'

export interface RichTextEditorProps {
  /** The Markdown text. The editor takes it once, when it appears. */
  value?: string
  onChange?: (value: string) => void
  readOnly?: boolean
  placeholder?: string
  height?: number
  className?: string
}

/** Markdown with its preview beside it, or the formatted text alone. */
export const RichTextEditor = ({ readOnly = false, ...props }: RichTextEditorProps) =>
  readOnly ? <Formatted className={props.className}>{props.value ?? ''}</Formatted> : <SplitEditor {...props} />

function SplitEditor({
  value = '',
  onChange,
  placeholder = '请输入内容...',
  height = 300,
  className,
}: Omit<RichTextEditorProps, 'readOnly'>) {
  const [text, setText] = useState(value)
  const [uploads, setUploads] = useState(0)
  // Typing goes before drawing.
  const shownText = useDeferredValue(text)
  const place = useRef<HTMLDivElement>(null)
  const preview = useRef<HTMLDivElement>(null)
  const view = useRef<EditorView>(undefined)

  const edit = (change: MarkdownEdit) => {
    const editor = view.current
    if (!editor) return
    // The change is worked out from the state of this moment, and the editor's update listener
    // then reports the new text just as it does for typing.
    editor.dispatch(editor.state.update(change(editor.state), { userEvent: 'input' }))
    editor.focus()
  }
  const addImages = async (files: File[]) => {
    if (files.length === 0) return
    // A count and not a flag, because uploads can overlap: of two running, the first to end leaves
    // 1, and the toolbar still shows uploading.
    setUploads(count => count + 1)
    try {
      // `edit` reads the editor's state after the upload has ended, so what was typed meanwhile
      // stays.
      edit(appendBlock(imageReferences(await uploadImages(files))))
    } catch {
      appToast.error('图片上传失败，请稍后重试')
    } finally {
      setUploads(count => count - 1)
    }
  }

  const latest = useRef({ text, placeholder, onChange, addImages })
  // Runs after each render. The editor's callbacks are made once and would otherwise keep the
  // `onChange` and `addImages` of the first render.
  useEffect(() => {
    latest.current = { text, placeholder, onChange, addImages }
  })
  useEffect(() => {
    let gone = false
    // The editor is large, and most pages only read.
    void import('./source-view').then(({ createSourceView }) => {
      // The component can be gone before the import ends; a view made then would never be
      // destroyed.
      if (gone || !place.current) return
      view.current = createSourceView(place.current, {
        text: latest.current.text,
        placeholder: latest.current.placeholder,
        label: 'Markdown 内容',
        onChange: next => {
          setText(next)
          latest.current.onChange?.(next)
        },
        onImages: files => void latest.current.addImages(files),
        onScroll: position => {
          const target = preview.current
          // A position of 0.5 with a content height of 1400 and a visible height of 400 sets
          // `scrollTop` to 500, the middle of what can be scrolled.
          if (target) target.scrollTop = position * (target.scrollHeight - target.clientHeight)
        },
      })
    })
    return () => {
      gone = true
      view.current?.destroy()
      view.current = undefined
    }
  }, [])

  return (
    <div
      style={{ height }}
      className={cn(
        'flex w-full min-w-0 flex-col overflow-hidden rounded-md border border-field-border bg-background',
        fieldFocusInside,
        className,
      )}
    >
      <EditorToolbar onEdit={edit} onImages={addImages} uploading={uploads > 0} />
      <div className="grid min-h-0 flex-1 grid-cols-2 divide-x">
        <div ref={place} className="min-h-0 min-w-0 overflow-hidden" />
        <section ref={preview} aria-label="预览" className="min-h-0 min-w-0 overflow-y-auto px-4 py-3">
          <Formatted>{shownText}</Formatted>
        </section>
      </div>
    </div>
  )
}

/** Links open in the user's browser, pictures in the whole window. */
function Formatted({ children, className }: { children: string; className?: string }) {
  const [picture, setPicture] = useState<{ src: string; alt: string }>()
  const enlarge = ({ target }: MouseEvent) => {
    // A picture inside a link is left to the link.
    if (target instanceof HTMLImageElement && !target.closest('a')) setPicture({ src: target.src, alt: target.alt })
  }
  // `||` also replaces an empty alt text, which `??` would keep.
  const title = picture?.alt || '图片'
  return (
    <>
      {/* biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: the picture is readable without it. */}
      <div className={cn('[&_img]:cursor-zoom-in', className)} onClick={enlarge}>
        <Markdown mode="full" dialect="writing" hideFirstMermaidExpand={false} onUrlClick={openInBrowser}>
          {children}
        </Markdown>
      </div>
      <FullscreenOverlayBase
        isOpen={picture !== undefined}
        onClose={() => setPicture(undefined)}
        title={title}
        accessibleTitle={title}
      >
        <img src={picture?.src} alt={title} className="mx-auto max-h-[85vh] max-w-[90%] object-contain" />
      </FullscreenOverlayBase>
    </>
  )
}

/**
 * Without a bridge `api` the whole chain is skipped, `catch` included. A failed opening is dropped
 * silently.
 */
const openInBrowser = (url: string) =>
  void pageGlobals()
    .api?.openExternal(url)
    .catch(() => {})

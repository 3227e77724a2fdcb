/*
 * Builds the plain-text Markdown editor on CodeMirror. The given text is just the starting
 * document; from then on the view holds it and reports changed text, image files and scrolling
 * through callbacks. The keys for bold and italic apply Markdown edits, which are functions from
 * the editor's state to a change.
 */
import { defaultKeymap, history, historyKeymap } from '@codemirror/commands'
import { EditorState } from '@codemirror/state'
import { drawSelection, EditorView, keymap, placeholder } from '@codemirror/view'
import type { MarkdownEdit } from './markdown-edits'
import { wrap } from './markdown-edits'

const look = EditorView.theme({
  '&': { height: '100%', fontSize: '13px' },
  '&.cm-focused': { outline: 'none' },
  '.cm-scroller': { fontFamily: 'var(--font-mono)', lineHeight: '1.7' },
  '.cm-content': { padding: '12px 0', caretColor: 'var(--foreground)' },
  '.cm-line': { padding: '0 16px' },
  '.cm-placeholder': { color: 'var(--muted-foreground)' },
  '&.cm-focused .cm-selectionBackground, .cm-selectionBackground': {
    backgroundColor: 'color-mix(in oklab, var(--brand) 20%, transparent) !important',
  },
})

const command = (edit: MarkdownEdit) => (view: EditorView) => {
  view.dispatch(view.state.update(edit(view.state), { userEvent: 'input' }))
  // Marks the key as handled, so that a default binding for it further down the keymap does not
  // run as well.
  return true
}

export interface SourceViewOptions {
  text: string
  label: string
  placeholder: string
  onChange: (text: string) => void
  /** Pictures that were pasted or dropped. */
  onImages: (files: File[]) => void
  /** How far it is scrolled, from 0 to 1. */
  onScroll: (place: number) => void
}

export const createSourceView = (parent: HTMLElement, { text, onChange, ...options }: SourceViewOptions) =>
  new EditorView({
    parent,
    state: EditorState.create({
      doc: text,
      extensions: [
        history(),
        drawSelection(),
        EditorView.lineWrapping,
        keymap.of([
          { key: 'Mod-b', run: command(wrap('**')) },
          { key: 'Mod-i', run: command(wrap('*')) },
          ...defaultKeymap,
          ...historyKeymap,
        ]),
        look,
        placeholder(options.placeholder),
        EditorView.contentAttributes.of({ 'aria-label': options.label }),
        EditorView.updateListener.of(update => {
          // Moving the caret also brings an update; the document is turned into a string only when
          // it has changed.
          if (update.docChanged) onChange(update.state.doc.toString())
        }),
        EditorView.domEventHandlers({
          paste: event => takeImages(event, event.clipboardData, options.onImages),
          drop: event => takeImages(event, event.dataTransfer, options.onImages),
          scroll: (_event, view) => {
            const { scrollTop, scrollHeight, clientHeight } = view.scrollDOM
            // Text that fits has nothing to scroll, and 0 / 0 would be NaN; the 1 keeps the result
            // at 0. A `scrollTop` of 200 with heights of 1000 and 600 gives 0.5.
            options.onScroll(scrollTop / Math.max(1, scrollHeight - clientHeight))
          },
        }),
      ],
    }),
  })

function takeImages(event: Event, data: DataTransfer | null, onImages: (files: File[]) => void) {
  // Other files in a mixed drop are left out. With no picture at all, `false` leaves the event to
  // CodeMirror, so text is pasted as usual.
  const images = Array.from(data?.files ?? []).filter(file => file.type.startsWith('image/'))
  if (images.length === 0) return false
  event.preventDefault()
  onImages(images)
  return true
}

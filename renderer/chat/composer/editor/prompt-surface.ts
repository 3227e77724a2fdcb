import { Editor } from '@tiptap/core'
import { Placeholder, UndoRedo } from '@tiptap/extensions'
import { closeHistory } from '@tiptap/pm/history'
import type { Slice } from '@tiptap/pm/model'
import { Selection, type Transaction } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import { appToast } from '../../../shell/feedback/toast'
import type { MentionItem } from '../pickers/mention-items'
import {
  findTrigger,
  insertAtCaret,
  type PlacedTrigger,
  promptContent,
  relabelChips,
  replacePrompt,
  replaceTrigger,
} from './prompt-edits'
import { promptNodes, readText } from './prompt-schema'
import { joinEdits, type MentionIndex, readPrompt } from './prompt-text'

const NO_PASTED_FILES = '图片和文件不能粘贴。请先存成文件，再拖进对话，或点“+”选择“添加文件”。'

export interface SurfaceOwner {
  /** Read again at each look. */
  attributes: () => Record<string, string>
  placeholder: () => string
  onChange: (text: string) => void
  /** After each edit: the marker before the caret, if there is one. */
  onTrigger: (trigger: PlacedTrigger | undefined) => void
  /** Keys outside a composition. True for one that is done with. */
  onKeyDown: (event: KeyboardEvent) => boolean
}

/** The editable text with its chips. While an input method composes, nothing is reported and nothing drawn. */
export class PromptSurface {
  private readonly editor: Editor
  /** The text on which the owner and this agree. */
  private known = ''
  /** Text from elsewhere that came during a composition. */
  private waiting?: string
  /** Nobody has edited since the text was drawn. */
  private untouched = true
  private copied?: { text: string; slice: Slice }

  constructor(
    private readonly element: HTMLElement,
    private readonly owner: SurfaceOwner,
    private items: MentionIndex,
  ) {
    this.editor = new Editor({
      element,
      extensions: [
        ...promptNodes,
        UndoRedo,
        Placeholder.configure({ placeholder: owner.placeholder, showOnlyWhenEditable: false }),
      ],
      enableInputRules: false,
      enablePasteRules: false,
      onUpdate: () => this.report(),
      editorProps: {
        attributes: owner.attributes,
        handleKeyDown: (_view, event) => this.pressKey(event),
        handlePaste: (view, event) => this.paste(view, event),
        handleDrop: (view, event) => this.drop(view, event),
        handleDOMEvents: { beforeinput: insertLines },
        clipboardTextSerializer: slice => this.copy(slice),
      },
    })
    element.addEventListener('compositionend', this.endComposition)
  }

  destroy() {
    // A word that nobody will finish here any more is part of the draft.
    if (this.editor.view.composing) this.owner.onChange(this.text)
    this.element.removeEventListener('compositionend', this.endComposition)
    this.editor.destroy()
  }

  get text(): string {
    return readText(this.editor.state.doc)
  }

  focus() {
    this.editor.view.focus()
  }

  /** Shows text that came from elsewhere; what was reported from here is there already. */
  show(text: string) {
    this.waiting = undefined
    if (text === this.known) return
    if (this.editor.view.composing) this.waiting = text
    else this.draw(text)
  }

  /** The first text. There is nothing before it to undo. */
  open(text: string) {
    this.draw(text, { undoable: false })
    const { state, view } = this.editor
    view.dispatch(state.tr.setSelection(Selection.atEnd(state.doc)))
  }

  offer(items: MentionIndex) {
    this.items = items
    if (!this.editor.view.composing) this.refreshChips()
  }

  /** Draws attributes and placeholder again. */
  refresh(editable: boolean) {
    this.editor.setEditable(editable, false)
  }

  /** False when the marker is gone. */
  pick(item: MentionItem, trigger: PlacedTrigger): boolean {
    const { state } = this.editor
    // A press on the list can come in the middle of a composition, whose letters belong to the query.
    return this.apply(replaceTrigger(state, findTrigger(state) ?? trigger, item))
  }

  insert(item: MentionItem) {
    this.apply(insertAtCaret(this.editor.state, item))
  }

  private apply(change: Transaction | undefined): boolean {
    if (!change) return false
    const { view } = this.editor
    view.dispatch(change)
    // What is typed next is a step of its own, so undo takes the chip alone.
    view.dispatch(closeHistory(view.state.tr))
    // The chip has taken the place of whatever was being composed.
    this.report(false)
    view.focus()
    return true
  }

  private draw(text: string, { undoable = true } = {}) {
    const { state } = this.editor
    const change = replacePrompt(state, promptContent(state.schema, readPrompt(text, this.items)))
    this.dispatchSilently(undoable ? change : change?.setMeta('addToHistory', false))
    this.known = text
    this.untouched = true
    this.owner.onTrigger(undefined)
  }

  private refreshChips() {
    // An agent is known only once the list of agents is there.
    if (this.untouched) this.draw(this.known, { undoable: false })
    this.dispatchSilently(relabelChips(this.editor.state, this.items))
  }

  private dispatchSilently(change: Transaction | undefined) {
    if (change) this.editor.view.dispatch(change.setMeta('preventUpdate', true))
  }

  private report(composing = this.editor.view.composing) {
    if (composing) return
    const { text } = this
    if (text !== this.known) {
      this.known = text
      this.untouched = false
      this.owner.onChange(text)
    }
    this.owner.onTrigger(findTrigger(this.editor.state))
  }

  private endComposition = () => {
    // The editor reads the last letters in a microtask of its own, which comes first.
    queueMicrotask(() => {
      if (this.editor.isDestroyed || this.editor.view.composing) return
      const { waiting } = this
      if (waiting !== undefined) {
        this.waiting = undefined
        this.draw(joinEdits(this.known, this.text, waiting))
        this.known = waiting
        this.untouched = false
      }
      this.report()
      this.refreshChips()
    })
  }

  private pressKey(event: KeyboardEvent): boolean {
    // 229 is the key that an input method has taken.
    if (event.isComposing || event.keyCode === 229) return false
    if (this.owner.onKeyDown(event)) return true
    if (event.key !== 'Enter') return false
    const { state, view } = this.editor
    view.dispatch(state.tr.insertText('\n').scrollIntoView())
    return true
  }

  private copy(slice: Slice): string {
    const text = slice.content.textBetween(0, slice.content.size, '', chip => chip.attrs.mentionTitle)
    this.copied = { text, slice }
    return text
  }

  /** Plain text only, but chips that were copied here stay chips. */
  private paste(view: EditorView, event: ClipboardEvent): boolean {
    const text = withLineFeeds(event.clipboardData?.getData('text/plain'))
    const isOwn = event.clipboardData?.getData('text/html').includes('data-pm-slice')
    if (!text) {
      if (event.clipboardData?.files.length) appToast.info(NO_PASTED_FILES)
      return true
    }
    const { tr } = view.state
    if (isOwn && this.copied?.text === text) tr.replaceSelection(this.copied.slice)
    else tr.insertText(text)
    view.dispatch(closeHistory(tr).scrollIntoView())
    return true
  }

  private drop(view: EditorView, event: DragEvent): boolean {
    // What is dragged within the text moves with its chips.
    if (view.dragging) return false
    const place = view.posAtCoords({ left: event.clientX, top: event.clientY })
    const text = withLineFeeds(event.dataTransfer?.getData('text/plain'))
    if (place && text) view.dispatch(closeHistory(view.state.tr.insertText(text, place.pos)))
    return true
  }
}

const withLineFeeds = (text: string | null | undefined) => text?.replace(/\r\n?/g, '\n')

/** Dictation and other aids put several lines in at once. The browser would make a block of each, and all but one be lost. */
function insertLines(view: EditorView, event: InputEvent): boolean {
  const text = withLineFeeds(event.data)
  if (event.inputType !== 'insertText' || !text?.includes('\n')) return false
  event.preventDefault()
  view.dispatch(view.state.tr.insertText(text).scrollIntoView())
  return true
}

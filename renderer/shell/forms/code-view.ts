/*
 * Builds a CodeMirror editor inside a given element, with its look, colours, keys and completion.
 * The options are fixed into the extensions when the state is created, so another language or
 * read-only mode needs a new view. The caller gets the EditorView, may dispatch changes to it and
 * has to destroy it. A changed document is reported as its whole text, whether the change was
 * typed or dispatched.
 */
import { autocompletion, closeBrackets, closeBracketsKeymap, completionKeymap } from '@codemirror/autocomplete'
import { defaultKeymap, history, historyKeymap, indentWithTab } from '@codemirror/commands'
import { javascript } from '@codemirror/lang-javascript'
import { python } from '@codemirror/lang-python'
import { bracketMatching, foldGutter, HighlightStyle, indentUnit, syntaxHighlighting } from '@codemirror/language'
import { EditorState, type Extension } from '@codemirror/state'
import {
  drawSelection,
  EditorView,
  highlightActiveLine,
  highlightActiveLineGutter,
  keymap,
  lineNumbers,
  placeholder,
} from '@codemirror/view'
import { tags } from '@lezer/highlight'

export type CodeLanguage = 'javascript' | 'python' | 'shell'

/**
 * Functions, so that a language's extension is made when a view asks for it. Shell gets an empty
 * extension and stays plain text in the base colour. The Record type demands an entry for each
 * language added to CodeLanguage.
 */
const SYNTAX: Record<CodeLanguage, () => Extension> = {
  javascript: () => javascript(),
  python: () => python(),
  shell: () => [],
}

// Code keeps its dark ground on the light page, so nobody takes it for a text field.
const look = EditorView.theme(
  {
    '&': {
      height: '100%',
      fontSize: '13px',
      textAutospace: 'no-autospace',
      color: '#d6dae3',
      backgroundColor: '#1d2027',
    },
    '&.cm-focused': { outline: 'none' },
    '.cm-scroller': {
      fontFamily: 'var(--font-mono)',
      lineHeight: '1.6',
      fontVariantLigatures: 'none',
      scrollbarColor: '#4a505c transparent',
    },
    '.cm-content': { padding: '8px 0', caretColor: '#fff' },
    '.cm-cursor': { borderLeftColor: '#fff' },
    '.cm-gutters': { backgroundColor: '#1d2027', color: '#687080', border: 'none', paddingLeft: '4px' },
    '.cm-activeLine': { backgroundColor: '#ffffff0a' },
    '.cm-activeLineGutter': { backgroundColor: 'transparent', color: '#aab1bf' },
    '.cm-placeholder': { color: '#687080' },
    '&.cm-focused .cm-selectionBackground, .cm-selectionBackground': { backgroundColor: '#3f63c766 !important' },
    '&.cm-focused .cm-matchingBracket': { backgroundColor: '#ffffff1f', outline: 'none' },
    '.cm-tooltip': { backgroundColor: '#282c35', border: '1px solid #ffffff1a', borderRadius: '6px' },
    '.cm-tooltip-autocomplete > ul > li[aria-selected]': { backgroundColor: '#3f63c7' },
  },
  { dark: true },
)

/**
 * Colours go by the tags that a language's parser gives to the text. A tag without a rule here,
 * such as that of a plain operator, keeps the base colour of the look.
 */
const colours = HighlightStyle.define([
  { tag: [tags.keyword, tags.operatorKeyword, tags.controlKeyword], color: '#b69af2' },
  { tag: [tags.string, tags.regexp, tags.special(tags.string)], color: '#a5cf8d' },
  { tag: [tags.number, tags.bool, tags.null], color: '#e5b17d' },
  { tag: [tags.comment], color: '#8f98a8', fontStyle: 'italic' },
  { tag: [tags.function(tags.variableName), tags.function(tags.propertyName)], color: '#82b2f5' },
  { tag: [tags.className, tags.typeName], color: '#e6cd84' },
  { tag: [tags.propertyName, tags.definition(tags.variableName)], color: '#9fd0d6' },
])

/**
 * The label becomes the accessible name of the editing area, which has no label element. With
 * readOnly, typing changes nothing, but a dispatched change still goes through, so the caller can
 * replace the text.
 */
export interface CodeViewOptions {
  text: string
  language: CodeLanguage
  readOnly: boolean
  folding: boolean
  label: string
  placeholder?: string
  onChange: (text: string) => void
}

/**
 * The order of the key bindings counts: for the same key the earlier one is tried first, and the
 * next gets its turn if that one declines. Backspace between a freshly typed pair of brackets thus
 * removes both before the default deletion is tried. In an editable view Tab indents instead of
 * moving the focus on.
 */
export const createCodeView = (parent: HTMLElement, { text, onChange, ...options }: CodeViewOptions) =>
  new EditorView({
    parent,
    state: EditorState.create({
      doc: text,
      extensions: [
        lineNumbers(),
        options.folding ? foldGutter() : [],
        highlightActiveLine(),
        highlightActiveLineGutter(),
        drawSelection(),
        history(),
        bracketMatching(),
        closeBrackets(),
        autocompletion(),
        EditorState.tabSize.of(2),
        indentUnit.of('  '),
        keymap.of([...closeBracketsKeymap, ...completionKeymap, ...defaultKeymap, ...historyKeymap, indentWithTab]),
        SYNTAX[options.language](),
        syntaxHighlighting(colours),
        look,
        placeholder(options.placeholder ?? ''),
        EditorState.readOnly.of(options.readOnly),
        EditorView.contentAttributes.of({ 'aria-label': options.label, 'aria-readonly': String(options.readOnly) }),
        EditorView.updateListener.of(update => {
          // The listener also hears of a moved cursor or a scrolled view, which leave the text
          // alone. The lines of the reported text are joined with "\n".
          if (update.docChanged) onChange(update.state.doc.toString())
        }),
      ],
    }),
  })

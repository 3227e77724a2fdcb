/*
 * Opens a command menu at a typed "/" and runs the chosen entry in place of the typed text.
 * Tiptap's suggestion plugin tracks the query and calls the render hooks, which create, update and
 * destroy one menu object. That object filters the commands, holds the selected index and pushes
 * both as props into a React list, which keeps no state of its own here. Keys arrive through the
 * plugin and the mouse through callbacks, and both end in the same `select` and `command`.
 */
import { Extension } from '@tiptap/core'
import { PluginKey } from '@tiptap/pm/state'
import { ReactRenderer } from '@tiptap/react'
import { exitSuggestion, Suggestion, type SuggestionProps } from '@tiptap/suggestion'
import { filterSlashCommandItems, type SlashCommandItem } from './slash-commands'
import { SlashMenuSurface } from './slash-menu-surface'

const SlashCommandPluginKey = new PluginKey('slashCommand')

type SlashSuggestion = SuggestionProps<SlashCommandItem, SlashCommandItem>

/** The menu of blocks that "/" opens. It draws itself through the editor's `EditorContent`. */
export const SlashCommands = Extension.create({
  name: 'slashCommands',
  // Before the lists, which want Enter too.
  priority: 200,
  addProseMirrorPlugins() {
    let menu: SlashMenuView | undefined
    return [
      Suggestion<SlashCommandItem, SlashCommandItem>({
        editor: this.editor,
        pluginKey: SlashCommandPluginKey,
        char: '/',
        allowSpaces: true,
        allowedPrefixes: null,
        // Opens only at a caret, outside code blocks, and not where the slash itself is inline
        // code.
        allow: ({ state: { doc, selection }, range }) =>
          selection.empty &&
          !selection.$from.parent.type.spec.code &&
          !doc.nodeAt(range.from)?.marks.some(mark => mark.type.name === 'code'),
        command: ({ editor, range, props: item }) => {
          // The typed text goes first, so that the command meets a block without it. `/h1` typed
          // at 5 spans 5 to 8; afterwards the caret stands at 5, which `run` also gets as its
          // position.
          editor.chain().focus().deleteRange(range).setTextSelection(range.from).run()
          item.run(editor, range.from)
        },
        render: () => ({
          onStart: suggestion => {
            menu = new SlashMenuView(suggestion)
          },
          onUpdate: suggestion => menu?.update(suggestion),
          onKeyDown: ({ event }) => menu?.onKeyDown(event) ?? false,
          onExit: () => {
            menu?.destroy()
            menu = undefined
          },
        }),
      }),
    ]
  },
})

/** Lives from a typed "/" to the end of its query. */
class SlashMenuView {
  private items: SlashCommandItem[] = []
  private selectedIndex = 0
  private readonly renderer: ReactRenderer
  private readonly listeners = new AbortController()

  constructor(private suggestion: SlashSuggestion) {
    const { editor } = suggestion
    const { signal } = this.listeners
    const exit = () => exitSuggestion(editor.view, SlashCommandPluginKey)
    const exitOnEscape = (event: KeyboardEvent) => {
      // While an input method composes, Escape belongs to it.
      if (event.key !== 'Escape' || event.isComposing) return
      event.preventDefault()
      event.stopPropagation()
      exit()
    }
    // A dialog around the editor hears Escape before the editor does, and would close.
    window.addEventListener('keydown', exitOnEscape, { capture: true, signal })
    // Scroll events of elements do not bubble, but capturing at the window catches those of inner
    // containers too. Drawing again reads the new place of the slash.
    window.addEventListener('scroll', () => this.draw(), { capture: true, signal })
    editor.view.dom.addEventListener('blur', exit, { signal })
    // Has to exist before `update`, which draws through it. Until then the list has no anchor and
    // renders nothing.
    this.renderer = new ReactRenderer(SlashMenuList, { editor })
    this.update(suggestion)
  }

  update(suggestion: SlashSuggestion) {
    this.suggestion = suggestion
    this.items = filterSlashCommandItems(suggestion.query)
    // A shorter list pulls the index back: 5 becomes 1 when two items are left, and 0 when there
    // are none.
    this.select(Math.max(0, Math.min(this.selectedIndex, this.items.length - 1)))
  }

  onKeyDown({ key }: KeyboardEvent) {
    const { items, selectedIndex } = this
    const item = items[selectedIndex]
    if (key === 'ArrowDown' || key === 'ArrowUp') {
      // Wraps at both ends: of 3 items, Up from 0 gives (0 + 2) % 3 = 2, and Down from 2 gives 0.
      // With no items the remainder would be NaN, so nothing is selected, yet the key still counts
      // as handled.
      if (item) this.select((selectedIndex + (key === 'ArrowDown' ? 1 : items.length - 1)) % items.length)
      return true
    }
    if (key === 'Enter' && item) this.suggestion.command(item)
    // Enter counts as handled even when nothing matches, so it does not split the paragraph behind
    // the menu.
    return key === 'Enter'
  }

  destroy() {
    // Ends all three listeners at once, before the renderer that the scroll listener draws through
    // is destroyed.
    this.listeners.abort()
    this.renderer.destroy()
  }

  private select(index: number) {
    this.selectedIndex = index
    this.draw()
  }

  private draw() {
    this.renderer.updateProps({
      items: this.items,
      selectedIndex: this.selectedIndex,
      anchor: this.suggestion.clientRect?.(),
      onSelectIndex: index => this.select(index),
      onChoose: item => this.suggestion.command(item),
    } satisfies SlashMenuListProps)
  }
}

interface SlashMenuListProps {
  items: SlashCommandItem[]
  selectedIndex: number
  anchor?: DOMRect | null
  onSelectIndex: (index: number) => void
  onChoose: (item: SlashCommandItem) => void
}

const SlashMenuList = ({ items, anchor, ...choice }: SlashMenuListProps) =>
  anchor && (
    <SlashMenuSurface
      {...choice}
      heading="Commands"
      emptyText="No commands found"
      grouped
      gap={8}
      anchor={anchor}
      items={items.map(item => ({ ...item, key: item.id, marker: <item.icon className="size-3.5" /> }))}
    />
  )

/*
 * Connects Tiptap's suggestion plugin, which watches for a typed slash, with a React list of
 * blocks. The plugin reports start, update, key and exit to SlashMenu, which turns them into
 * items, a selection and an anchor; SlashMenuView draws these. A choice goes back through the
 * plugin's command, which deletes the typed query and applies the block in one chain.
 */
import { Extension } from '@tiptap/core'
import { exitSuggestion, Suggestion, type SuggestionProps } from '@tiptap/suggestion'
import { SlashMenuSurface } from '../../../rich-content/editor/slash-menu-surface'
import { PageStore, usePageState } from '../../../shell/stores/page-store'
import { type SlashCommand, slashCommandItems } from './slash-commands'

interface SlashMenuState {
  items: SlashCommand[]
  /**
   * An index into `items`; back to 0 with each update from the plugin, since the list may have
   * changed.
   */
  selectedIndex: number
  /** Missing while the menu is closed. */
  anchor?: { left: number; bottom: number }
}

/** The menu of blocks that "/" opens in one editor. */
export class SlashMenu extends PageStore<SlashMenuState> {
  /**
   * The plugin's latest props, set from start to exit. Needed to choose an item or to exit, but
   * not drawn, so kept out of the state.
   */
  private suggestion?: SuggestionProps<SlashCommand, SlashCommand>

  constructor() {
    super({ items: [], selectedIndex: 0 })
  }

  extension() {
    // Inside addProseMirrorPlugins `this` is the extension, so the menu needs a name of its own.
    const menu = this
    return Extension.create({
      name: 'knowledgeSlashCommands',
      // Before the lists, which want Enter and Tab too.
      priority: 200,
      addProseMirrorPlugins() {
        return [
          Suggestion<SlashCommand, SlashCommand>({
            editor: this.editor,
            char: '/',
            allowedPrefixes: [' '],
            decorationClass: 'rounded-sm bg-brand/9 text-brand-text',
            // In code a slash is a slash.
            allow: ({ state, range }) => !state.doc.resolve(range.from).parent.type.spec.code,
            // Deleting the slash and its query in the same chain as the change makes both one
            // transaction.
            command: ({ editor, range, props }) => props.apply(editor.chain().focus().deleteRange(range)).run(),
            render: () => ({
              onStart: menu.show,
              onUpdate: menu.show,
              onKeyDown: ({ event }) => menu.handleKey(event),
              onExit: menu.hide,
            }),
          }),
        ]
      },
    })
  }

  readonly select = (index: number) =>
    this.set(next => {
      next.selectedIndex = index
    })

  readonly choose = (item: SlashCommand) => this.suggestion?.command(item)

  /** Whether it was open. */
  close(): boolean {
    // Without an open suggestion there is nothing to exit, and the caller learns that its Escape
    // was not used up here. The fields are cleared by `hide`, when the plugin reports the exit.
    if (!this.suggestion) return false
    exitSuggestion(this.suggestion.editor.view)
    return true
  }

  private readonly show = (suggestion: SuggestionProps<SlashCommand, SlashCommand>) => {
    this.suggestion = suggestion
    const place = suggestion.clientRect?.()
    this.set(next => {
      next.items = slashCommandItems(suggestion.query)
      next.selectedIndex = 0
      // Without a rectangle the last anchor stays, so an open menu keeps its place.
      if (place) next.anchor = { left: place.left, bottom: place.bottom }
    })
  }

  private readonly hide = () => {
    this.suggestion = undefined
    this.set(next => {
      next.anchor = undefined
    })
  }

  /**
   * True tells the plugin that the key is used up, and the editor then does not act on it.
   */
  private handleKey({ key }: KeyboardEvent): boolean {
    const { items, selectedIndex } = this.state
    if (key === 'ArrowDown' || key === 'ArrowUp') {
      // Wraps at both ends: with 10 items, up from 0 gives (0 + 9) % 10 = 9, and down from 9 gives
      // 10 % 10 = 0. An empty list is left out, as % 0 would give NaN.
      if (items.length > 0) this.select((selectedIndex + (key === 'ArrowDown' ? 1 : items.length - 1)) % items.length)
      return true
    }
    const item = items[selectedIndex]
    // With no match, Enter and Tab are left to the editor.
    if (!item || (key !== 'Enter' && key !== 'Tab')) return false
    this.choose(item)
    return true
  }
}

export function SlashMenuView({ menu }: { menu: SlashMenu }) {
  // The anchor decides whether the menu shows, not the items: an empty list still shows its "no
  // match" text.
  const { items, selectedIndex, anchor } = usePageState(menu)
  if (!anchor) return null
  return (
    <SlashMenuSurface
      heading="常用块"
      emptyText="没有匹配的块"
      items={items}
      selectedIndex={selectedIndex}
      anchor={anchor}
      onSelectIndex={menu.select}
      onChoose={menu.choose}
    />
  )
}

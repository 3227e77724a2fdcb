/*
 * Holds the commands that the slash menu offers and finds those that fit what was typed after the
 * slash. Each entry carries what the menu shows together with the `run` function that acts on the
 * editor. Most entries change the block at the caret through a Tiptap command chain; the code,
 * Mermaid and LaTeX entries hand over to insertion helpers. The menu removes the typed text before
 * it calls `run`, so an entry finds the caret in a block without it.
 */
import type { ChainedCommands, Editor } from '@tiptap/core'
import {
  Heading1,
  Heading2,
  Heading3,
  List,
  ListChecks,
  ListOrdered,
  type LucideIcon,
  Minus,
  Pilcrow,
  Sigma,
  SquareCode,
  TextQuote,
  Workflow,
} from 'lucide-react'
import { insertCodeBlockWithPlaceholder, insertRichBlockAndOpenEditor } from './insert-blocks'

export interface SlashCommandItem {
  /**
   * Becomes the React key of the menu row, so it has to be unique.
   */
  id: string
  title: string
  /** Searched, not shown. */
  description: string
  icon: LucideIcon
  group: string
  aliases: string[]
  /** The caret stands at `position`, where the slash was. */
  run: (editor: Editor, position: number) => void
}

/**
 * Adapts a command chain to the signature of `run`. The position is ignored, since the chain works
 * at the selection, and `run()` applies the collected steps as one transaction.
 */
const chained = (change: (chain: ChainedCommands) => ChainedCommands) => (editor: Editor) => {
  change(editor.chain().focus()).run()
}

/**
 * The order here is the order in the menu, which filtering keeps. Entries of one group have to
 * stay together, or their heading would appear twice.
 */
const SLASH_COMMAND_ITEMS: readonly SlashCommandItem[] = [
  {
    id: 'paragraph',
    title: 'Text',
    description: 'Turn into a normal paragraph',
    icon: Pilcrow,
    group: 'Format',
    aliases: ['paragraph', 'text', 'p'],
    run: chained(chain => chain.setParagraph()),
  },
  {
    id: 'heading-1',
    title: 'Heading 1',
    description: 'Large section heading',
    icon: Heading1,
    group: 'Format',
    aliases: ['h1', 'title', 'heading'],
    run: chained(chain => chain.toggleHeading({ level: 1 })),
  },
  {
    id: 'heading-2',
    title: 'Heading 2',
    description: 'Medium section heading',
    icon: Heading2,
    group: 'Format',
    aliases: ['h2', 'subtitle', 'heading'],
    run: chained(chain => chain.toggleHeading({ level: 2 })),
  },
  {
    id: 'heading-3',
    title: 'Heading 3',
    description: 'Small section heading',
    icon: Heading3,
    group: 'Format',
    aliases: ['h3', 'subheading', 'heading'],
    run: chained(chain => chain.toggleHeading({ level: 3 })),
  },
  {
    id: 'bullet-list',
    title: 'Bullet List',
    description: 'Create a bulleted list',
    icon: List,
    group: 'Lists',
    aliases: ['ul', 'list', 'bullets'],
    run: chained(chain => chain.toggleBulletList()),
  },
  {
    id: 'ordered-list',
    title: 'Numbered List',
    description: 'Create an ordered list',
    icon: ListOrdered,
    group: 'Lists',
    aliases: ['ol', 'list', 'numbers'],
    run: chained(chain => chain.toggleOrderedList()),
  },
  {
    id: 'task-list',
    title: 'Todo List',
    description: 'Create a checkbox task list',
    icon: ListChecks,
    group: 'Lists',
    aliases: ['todo', 'task', 'checklist', 'checkbox'],
    run: chained(chain => chain.toggleTaskList()),
  },
  {
    id: 'blockquote',
    title: 'Quote',
    description: 'Insert a block quote',
    icon: TextQuote,
    group: 'Blocks',
    aliases: ['blockquote', 'quote', 'callout'],
    run: chained(chain => chain.setBlockquote()),
  },
  {
    id: 'horizontal-rule',
    title: 'Horizontal Rule',
    description: 'Insert a divider line',
    icon: Minus,
    group: 'Blocks',
    aliases: ['hr', 'divider', 'line'],
    run: chained(chain => chain.setHorizontalRule()),
  },
  {
    id: 'code-block',
    title: 'Code Block',
    description: 'Insert a fenced code block',
    icon: SquareCode,
    group: 'Blocks',
    aliases: ['code', 'fence', 'snippet'],
    run: insertCodeBlockWithPlaceholder,
  },
  {
    id: 'mermaid-code-block',
    title: 'Mermaid Diagram',
    description: 'Insert a mermaid diagram block',
    icon: Workflow,
    group: 'Blocks',
    aliases: ['mermaid', 'diagram', 'flowchart'],
    // Hands over the node's name, a first piece of code and the place of the slash. The name has
    // to match the one under which the Mermaid node is registered.
    run: (editor, position) =>
      insertRichBlockAndOpenEditor(editor, 'mermaidBlock', 'graph TD\n  A[Start] --> B[End]', position),
  },
  {
    id: 'latex-code-block',
    title: 'LaTeX Block',
    description: 'Insert a latex math block',
    icon: Sigma,
    group: 'Blocks',
    aliases: ['latex', 'math', 'tex', 'katex'],
    run: (editor, position) => insertRichBlockAndOpenEditor(editor, 'latexBlock', 'E = mc^2', position),
  },
]

export function filterSlashCommandItems(query: string) {
  // Right after the slash the query is empty, and an empty string is part of any text, so all
  // entries are returned.
  const wanted = query.trim().toLowerCase()
  // The query has to occur as one piece within a single text: `h1` finds the first heading by its
  // alias, `list` finds the three lists, and `block code` finds nothing although one title has
  // both words.
  return SLASH_COMMAND_ITEMS.filter(({ title, description, aliases }) =>
    [title, description, ...aliases].some(text => text.toLowerCase().includes(wanted)),
  )
}

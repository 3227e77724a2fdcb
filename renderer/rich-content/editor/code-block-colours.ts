import { Plugin, PluginKey } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'
import type { ReactNodeViewProps } from '@tiptap/react'
import { useEffect, useEffectEvent } from 'react'
import { resolveLanguage } from '../markdown/languages'
import { useColouredPieces } from '../markdown/use-coloured-pieces'

interface Repaint {
  from: number
  to: number
  colours: Decoration[]
}

const key = new PluginKey<DecorationSet>('codeBlockColours')

/** Holds the colours of all code blocks. They move with the text until new ones arrive, so typing makes nothing flash. */
export const codeBlockColours = () =>
  new Plugin<DecorationSet>({
    key,
    state: {
      init: () => DecorationSet.empty,
      apply(transaction, old) {
        const { doc, mapping } = transaction
        const repaint: Repaint | undefined = transaction.getMeta(key)
        if (repaint) return old.remove(old.find(repaint.from, repaint.to)).add(doc, repaint.colours)
        if (!transaction.docChanged) return old
        const moved = old.map(mapping, doc)
        // A code block may have become a paragraph.
        return moved.remove(moved.find().filter(({ from }) => !doc.resolve(from).parent.type.spec.code))
      },
    },
    props: { decorations: state => key.getState(state) },
  })

/** Gives one block the colours that its code would have in an answer. */
export function useCodeBlockColours({ editor, node, getPos }: ReactNodeViewProps) {
  const code = node.textContent
  const language = resolveLanguage(node.attrs.language?.trim())
  const { pieces, settled } = useColouredPieces(code, language, 'light')
  const repaint = useEffectEvent(() => {
    const start = getPos()
    if (start === undefined || editor.isDestroyed || editor.state.doc.nodeAt(start)?.textContent !== code) return
    const from = start + 1
    const runs = language === 'text' ? [] : pieces.flatMap(({ text, runs }) => runs ?? [{ text }])
    const colours: Decoration[] = []
    let at = from
    for (const { text, colour, italic } of runs) {
      const style = `color: ${colour ?? 'inherit'}; font-style: ${italic ? 'italic' : 'normal'}`
      if (colour || italic) colours.push(Decoration.inline(at, at + text.length, { style }))
      at += text.length
    }
    editor.view.dispatch(editor.state.tr.setMeta(key, { from, to: from + code.length, colours } satisfies Repaint))
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: a block that was changed or moved needs its colours anew.
  useEffect(() => {
    if (settled) repaint()
  }, [settled, node])
}

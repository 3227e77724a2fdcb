/*
 * Reads fences into code block nodes, writes them back, and draws each node with its hover
 * actions. The code stays plain text in the document: colours lie over it as decorations, which
 * the hook in each view sends to the plugin added here. A language chosen in the picker becomes an
 * attribute of the node, and the changed node is then drawn and coloured anew.
 */
import { CodeBlock } from '@tiptap/extension-code-block'
import { NodeViewContent, NodeViewWrapper, type ReactNodeViewProps, ReactNodeViewRenderer } from '@tiptap/react'
import { useState } from 'react'
import { t } from '../../shell/i18n'
import { CopyButton } from '../overlays/header/copy-button'
import { codeBlockColours, useCodeBlockColours } from './code-block-colours'
import { VISUAL_LANGUAGES } from './code-languages'
import { readFence, writeFence } from './fences'
import { HoverActions, HoverActionsHost } from './hover-actions'
import { LanguagePicker } from './language-picker'

/** The editor's code block, with colours, a language picker and a copy button. It stands in for the starter kit's. */
export const CodeBlockNode = CodeBlock.extend({
  parseMarkdown(token, { createNode, createTextNode }) {
    const { lang } = token
    const text = readFence(token)
    // An empty list leaves the token to the next node type that reads fences.
    if (VISUAL_LANGUAGES.includes(lang?.toLowerCase())) return []
    // ProseMirror allows no empty text node, so a fence without code gets no content at all. A
    // missing language is stored as null, which the picker shows as plain text.
    return createNode('codeBlock', { language: lang || null }, text ? [createTextNode(text)] : [])
  },
  // The code may be spread over several text nodes, which are joined with nothing between them. A
  // null language writes a bare fence.
  renderMarkdown: ({ attrs, content = [] }) =>
    writeFence(attrs?.language ?? '', content.map(({ text }) => text).join('')),
  addNodeView: () => ReactNodeViewRenderer(CodeBlockNodeView),
  // The parent's plugins have to be passed on, as this method replaces the one that adds them.
  addProseMirrorPlugins() {
    return [...(this.parent?.() ?? []), codeBlockColours()]
  },
})

function CodeBlockNodeView(props: ReactNodeViewProps) {
  const { node, updateAttributes } = props
  // Kept here and not in the picker alone, because the actions must stay in sight while the
  // pointer and the focus are in its popover.
  const [picking, setPicking] = useState(false)
  useCodeBlockColours(props)
  return (
    <NodeViewWrapper>
      <HoverActionsHost actionsOpen={picking} className="my-3">
        <HoverActions>
          <LanguagePicker
            language={node.attrs.language}
            onChange={language => updateAttributes({ language })}
            onOpenChange={setPicking}
          />
          <CopyButton content={node.textContent} title={t('common.copyCode')} />
        </HoverActions>
        <pre spellCheck={false} className="m-0 rounded-lg bg-foreground-3 p-3.5 font-mono text-sm">
          <NodeViewContent<'code'> as="code" className="block" />
        </pre>
      </HoverActionsHost>
    </NodeViewWrapper>
  )
}

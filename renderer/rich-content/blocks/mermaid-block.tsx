import { CodeBlock } from '../markdown/code-block'
import type { RichBlockProps } from './rich-block'

export interface MermaidBlockProps extends RichBlockProps {
  showExpandButton?: boolean
}

export const MarkdownMermaidBlock = ({ code, className }: MermaidBlockProps) => (
  <CodeBlock code={code} language="mermaid" className={className} />
)

import { CodeBlock } from '../markdown/code-block'
import type { RichBlockProps } from './rich-block'

export const MarkdownLatexBlock = ({ code, className }: RichBlockProps) => (
  <CodeBlock code={code} language="latex" className={className} />
)

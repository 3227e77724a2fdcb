import type { RichBlockProps } from '../blocks/rich-block'
import { CodeBlock } from '../markdown/code-block'

export const MarkdownDatatableBlock = ({ code, className }: RichBlockProps) => (
  <CodeBlock code={code} language="json" className={className} />
)

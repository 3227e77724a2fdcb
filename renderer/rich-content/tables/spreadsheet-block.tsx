import { CodeBlock } from '../markdown/code-block'
import type { RichBlockProps } from '../blocks/rich-block'

export const MarkdownSpreadsheetBlock = ({ code, className }: RichBlockProps) => (
  <CodeBlock code={code} language="json" className={className} />
)

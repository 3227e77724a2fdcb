import { CodeBlock } from '../markdown/code-block'
import type { RichBlockProps } from './rich-block'

export const MarkdownJsonBlock = ({ code, className }: RichBlockProps) => (
  <CodeBlock code={code} language="json" className={className} />
)

import { CodeBlock } from '../markdown/code-block'
import type { RichBlockProps } from './rich-block'

export const MarkdownDiffBlock = ({ code, className }: RichBlockProps) => (
  <CodeBlock code={code} language="diff" className={className} />
)

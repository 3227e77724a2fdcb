/*
 * Shows a diff as plain code until the lazily imported viewer has arrived, then gives it the same
 * text and class.
 */
import { lazy, Suspense } from 'react'
import { CodeBlock } from '../markdown/code-block'
import type { RichBlockProps } from './rich-block'

const DiffView = lazy(() => import('./diff-view'))

export const MarkdownDiffBlock = ({ code, className }: RichBlockProps) => (
  <Suspense fallback={<CodeBlock code={code} language="diff" className={className} />}>
    <DiffView code={code} className={className} />
  </Suspense>
)

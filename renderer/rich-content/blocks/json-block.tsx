/*
 * Shows the text of a JSON fence as a tree under a small header, whose button copies the text as
 * it was written and not the parsed value. What cannot be read as JSON goes to the plain code
 * block instead.
 */
import { useMemo } from 'react'
import { cn } from '../../ui'
import { CodeBlock } from '../markdown/code-block'
import { CopyButton } from '../overlays/header/copy-button'
import { BlockBoundary } from './block-boundary'
import { deepParseJson, parseJson } from './deep-parse-json'
import { JsonTree } from './json-tree'
import type { RichBlockProps } from './rich-block'

/**
 * The root and its direct children start open, what lies deeper starts closed.
 */
const OPEN_LEVELS = 2

/** JSON as a tree, or as text while it is none. */
export function MarkdownJsonBlock({ code, className }: RichBlockProps) {
  // Parsed again only when the text changes. A text cut off while it is being written shows as
  // code for as long as reading it throws.
  const value = useMemo(() => read(code), [code])
  if (value === null) return <CodeBlock code={code} language="json" className={className} />
  return (
    <BlockBoundary name="json" code={code} language="json">
      <figure className={cn('group/json overflow-hidden rounded-lg border bg-foreground-3', className)}>
        <figcaption className="flex h-8.5 select-none items-center justify-between pr-1 pl-3.5 text-muted-foreground text-xs">
          <span className="uppercase tracking-wider">json</span>
          <CopyButton
            content={code}
            title="Copy JSON"
            className="opacity-0 hover:opacity-100 focus-visible:opacity-100 group-hover/json:not-hover:opacity-50"
          />
        </figcaption>
        <div className="overflow-x-auto px-3.5 pb-3">
          <JsonTree value={value} openLevels={OPEN_LEVELS} />
        </div>
      </figure>
    </BlockBoundary>
  )
}

/** Null for what is no JSON, and for null, which says nothing as a tree. */
function read(code: string): unknown {
  // Null is the one sign for "no tree", so values such as `false`, 0 or an empty string still get
  // one.
  try {
    return deepParseJson(parseJson(code))
  } catch {
    return null
  }
}

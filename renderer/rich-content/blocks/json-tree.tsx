/*
 * Draws a JSON value as nested rows that open and close. `JsonNode` sends objects and lists to
 * `JsonContainer`, which draws a `JsonNode` for each child in turn, and everything else to
 * `JsonLeaf`. The number of open levels shrinks by one on the way down and decides how each
 * container starts; from then on each container keeps its own state. Large values are held back in
 * three ways: fewer levels open at first, long lists come in portions, and long texts are cut
 * until clicked.
 */
import './json-tree.css'
import { Check, ChevronRight, Copy } from 'lucide-react'
import { useState } from 'react'
import { t } from '../../shell/i18n'
import { cn } from '../../ui'
import type { CodeTheme } from '../markdown/highlighter'
import { useCopy } from '../overlays/header/use-copy'
import { writeJson } from './deep-parse-json'

export interface JsonTreeProps {
  value: unknown
  /** How many levels are open at first. */
  openLevels?: number
  /** That of the page unless given. */
  theme?: CodeTheme
  className?: string
}

/**
 * In UTF-16 units: a text of 100 is shown whole, one of 101 is cut and becomes a button.
 */
const SHORT_TEXT = 100
/** A list shows this many of its entries at a time. */
const PORTION = 100
/** With more values than this, a tree does not open as a whole. */
const MANY_VALUES = 1_000

/** A JSON value whose objects and lists open and close. Each part of it can be copied. */
export const JsonTree = ({ value, openLevels = Number.POSITIVE_INFINITY, theme, className }: JsonTreeProps) => (
  <div data-theme={theme} className={cn('json-tree w-max min-w-full font-mono text-sm', className)}>
    <JsonNode value={value} openLevels={Math.min(openLevels, hasManyValues(value) ? 2 : openLevels)} />
  </div>
)

interface JsonNodeProps {
  name?: string
  value: unknown
  /**
   * Levels still to open from here on; at 0 or below a container starts closed.
   */
  openLevels: number
}

/**
 * `typeof null` is "object" too, so null is sorted out here and drawn as a leaf.
 */
const JsonNode = ({ name, value, openLevels }: JsonNodeProps) =>
  typeof value === 'object' && value !== null ? (
    <JsonContainer name={name} value={value} openLevels={openLevels} />
  ) : (
    <div className="group/node flex pl-4">
      <Name name={name} />
      <JsonLeaf value={value} />
      <CopyNode value={value} />
    </div>
  )

function JsonContainer({ name, value, openLevels }: JsonNodeProps & { value: object }) {
  // Only the start is taken from `openLevels`; a later change does not open or close a container
  // that is already there. Infinity less one is still Infinity, so without a limit every level
  // starts open.
  const [isOpen, setOpen] = useState(openLevels > 0)
  // Closing the container does not reset this. For 250 entries the button says +150, then +50, and
  // then goes away.
  const [shown, setShown] = useState(PORTION)
  const isList = Array.isArray(value)
  // For a list the keys are its indexes. They serve as React keys but are not passed on as names.
  // This runs for closed containers as well, for the count beside the brackets.
  const entries = Object.entries(value)
  // A string is taken apart into its characters, here the opening and the closing bracket.
  const [start, end] = isList ? '[]' : '{}'
  const isEmpty = entries.length === 0
  return (
    <div>
      <div className="group/node flex">
        <button
          type="button"
          aria-expanded={isEmpty ? undefined : isOpen}
          disabled={isEmpty}
          onClick={() => setOpen(!isOpen)}
          className="flex cursor-pointer rounded-sm text-left disabled:cursor-default"
        >
          <ChevronRight
            className={cn(
              'mt-1 mr-1 size-3 shrink-0 text-(--json-arrow) transition-transform',
              isOpen && 'rotate-90',
              isEmpty && 'invisible',
            )}
          />
          <Name name={name} />
          <span className="text-(--json-bracket)">
            {start}
            {!isOpen && !isEmpty && '…'}
            {(!isOpen || isEmpty) && end}
          </span>
          {!isOpen && !isEmpty && <span className="pl-2 text-muted-foreground text-xs">{entries.length}</span>}
        </button>
        <CopyNode value={value} />
      </div>
      {isOpen && !isEmpty && (
        <>
          <div className="ml-1.5 border-l pl-2.5">
            {entries.slice(0, shown).map(([key, child]) => (
              <JsonNode key={key} name={isList ? undefined : key} value={child} openLevels={openLevels - 1} />
            ))}
            {entries.length > shown && (
              <button
                type="button"
                onClick={() => setShown(shown + PORTION)}
                className="ml-4 rounded-sm text-brand-text hover:underline"
              >
                … +{entries.length - shown}
              </button>
            )}
          </div>
          <div className="pl-4 text-(--json-bracket)">{end}</div>
        </>
      )}
    </div>
  )
}

/**
 * Compared with undefined, because an empty string is a valid key in JSON and still gets its
 * colon.
 */
const Name = ({ name }: { name?: string }) =>
  name !== undefined && (
    <span className="whitespace-pre text-(--json-key)">
      {name}
      <span className="text-(--json-colon)">: </span>
    </span>
  )

function JsonLeaf({ value }: { value: unknown }) {
  const [isWhole, setWhole] = useState(false)
  if (typeof value !== 'string') {
    const isNumber = typeof value === 'number' || typeof value === 'bigint'
    // `String` writes null, true and false as words, and a bigint without the "n" of its literal.
    return <span className={isNumber ? 'text-(--json-number)' : 'text-(--json-word)'}>{String(value)}</span>
  }
  const look = 'text-(--json-string) text-left max-w-160 whitespace-pre-wrap'
  // The quotes are put around the raw text, nothing is escaped: a line break in the value is a
  // line break on the screen.
  if (value.length <= SHORT_TEXT) return <span className={look}>"{value}"</span>
  return (
    <button
      type="button"
      aria-expanded={isWhole}
      onClick={() => setWhole(!isWhole)}
      className={cn(look, 'cursor-pointer select-text rounded-sm')}
    >
      "{isWhole ? value : `${value.slice(0, SHORT_TEXT)}…`}"
    </button>
  )
}

/**
 * Copies the whole value, also the parts that are closed or cut on the screen. A text is copied
 * bare, without quotes or escapes; other values are written out as JSON.
 */
function CopyNode({ value }: { value: unknown }) {
  const { copied, copy } = useCopy()
  return (
    <button
      type="button"
      aria-label={t('common.copy')}
      onClick={() => copy(typeof value === 'string' ? value : writeJson(value))}
      className={cn(
        'ml-1 flex h-5 shrink-0 items-center px-1 text-muted-foreground opacity-0 hover:text-foreground focus-visible:opacity-100 group-hover/node:opacity-100',
        copied && 'text-[#28a745]! opacity-100',
      )}
    >
      {copied ? <Check className="size-2.5" /> : <Copy className="size-2.5" />}
    </button>
  )
}

/**
 * Counts the values below the root level by level, without recursion, so deep nesting cannot
 * exhaust the stack. It stops as soon as the limit is passed: exactly 1000 values still count as
 * few.
 */
function hasManyValues(value: unknown): boolean {
  let count = 0
  const waiting = [value]
  // The loop over an array also reaches entries that are added while it runs, which makes
  // `waiting` a queue.
  for (const part of waiting) {
    if (typeof part !== 'object' || part === null) continue
    const children = Object.values(part)
    count += children.length
    // Has to come before the push: a huge list is left here, so no more than 1000 values are ever
    // spread into the arguments of one call.
    if (count > MANY_VALUES) return true
    waiting.push(...children)
  }
  return false
}

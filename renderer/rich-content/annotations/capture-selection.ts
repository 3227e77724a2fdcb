import { cutText } from '../../../common/cut-text'
import type { MessageAnnotation } from '../../../common/sessions/message-annotation'
import type { PointerSnapshot } from '../islands/island-motion'
import type { PendingSelection } from './new-annotations'
import { type Box, bottomOf, isSameLine, rightOf } from './overlay-geometry'
import { hasExistingTextRangeAnnotation } from './resolve-annotations'
import { getCanonicalText, resolveNodeOffset } from './text-offsets'

const ANNOTATION_PREFIX_SUFFIX_WINDOW = 24
const SELECTION_POINTER_MAX_AGE_MS = 1500
const ANCHOR_GAP = 8

/** The first of those with the smallest measure. */
const least = (boxes: readonly Box[], measure: (box: Box) => number) =>
  boxes.reduce((best, box) => (measure(box) < measure(best) ? box : best))

/** Above the selected line that is nearest to the pointer; without a recent pointer, above the middle of the first. */
export function findAnchorPoint(rects: readonly Box[], pointer?: PointerSnapshot, now = Date.now()) {
  if (!pointer || now - pointer.ts > SELECTION_POINTER_MAX_AGE_MS) {
    const { left, top, width } = least(rects, rect => rect.top)
    return { anchorX: left + width / 2, anchorY: top - ANCHOR_GAP }
  }
  const { x, y } = pointer
  const beside = rects.filter(rect => rect.top <= y && y <= bottomOf(rect))
  const under = beside.filter(rect => rect.left <= x && x <= rightOf(rect))
  let anchor: Box
  if (under.length > 0) anchor = least(under, rect => -rect.width)
  else if (beside.length > 0) anchor = least(beside, rect => Math.max(rect.left - x, x - rightOf(rect)))
  else anchor = least(rects, rect => Math.abs(rect.top + rect.height / 2 - y))
  const row = rects.filter(rect => isSameLine(rect, anchor))
  const left = Math.min(...row.map(rect => rect.left))
  const right = Math.max(...row.map(rightOf))
  return { anchorX: Math.min(Math.max(x, left), right), anchorY: anchor.top - ANCHOR_GAP }
}

/**
 * The selection from its first selected word to its last. After a triple click the browser's own range runs on to the
 * next block, over captions and buttons that don't show as selected.
 */
function selectedWords(): Range | undefined {
  const selection = getSelection()
  if (!selection?.rangeCount || selection.isCollapsed) return undefined
  const whole = selection.getRangeAt(0)
  const texts = document.createNodeIterator(whole.commonAncestorContainer, NodeFilter.SHOW_TEXT)
  let words: Range | undefined
  for (let node = texts.nextNode(); node instanceof Text; node = texts.nextNode()) {
    if (!whole.intersectsNode(node) || !node.parentElement) continue
    const from = node === whole.startContainer ? whole.startOffset : 0
    const to = node === whole.endContainer ? whole.endOffset : node.length
    if (!node.data.slice(from, to).trim() || getComputedStyle(node.parentElement).userSelect === 'none') continue
    if (!words) {
      words = new Range()
      words.setStart(node, from)
    }
    words.setEnd(node, to)
  }
  return words
}

/** The page's selection, when it lies in the root, holds more than blanks and has no mark yet. */
export function captureSelection(
  root: Element,
  annotations: readonly MessageAnnotation[],
  pointer?: PointerSnapshot,
): PendingSelection | undefined {
  const range = selectedWords()
  if (!range) return undefined
  const start = resolveNodeOffset(root, range.startContainer, range.startOffset)
  const end = resolveNodeOffset(root, range.endContainer, range.endOffset)
  if (start === null || end === null) return undefined
  const text = getCanonicalText(root)
  if (hasExistingTextRangeAnnotation(text, annotations, { start, end })) return undefined
  const rects = [...range.getClientRects()].filter(({ width, height }) => width > 0 && height > 0)
  return {
    start,
    end,
    selectedText: text.slice(start, end),
    // Neither holds half an emoji.
    prefix: text.slice(Math.max(0, start - ANNOTATION_PREFIX_SUFFIX_WINDOW), start).replace(/^[\udc00-\udfff]/, ''),
    suffix: cutText(text.slice(end), ANNOTATION_PREFIX_SUFFIX_WINDOW),
    ...findAnchorPoint(rects.length > 0 ? rects : [range.getBoundingClientRect()], pointer),
  }
}

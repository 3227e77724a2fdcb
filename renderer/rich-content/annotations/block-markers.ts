/*
 * Ties annotations to whole blocks through the block data attributes on rendered elements. An
 * element yields a block selector, which can be compared with a record's own or used to find the
 * block again in a root. The block found gets a data attribute and inline styles, and clearing
 * searches for that attribute, so both sides must agree on its name.
 */
import type { MessageAnnotation } from '../../../common/sessions/message-annotation'
import { findSelector } from './annotation-notes'
import { annotationColorToCss } from './mark-looks'
import type { BlockSelector } from './new-annotations'

/** The fenced block around an element. Other blocks carry no path and take no mark. */
export function findEnclosingBlock(element: Element): BlockSelector | undefined {
  const {
    drBlockType: blockType = 'paragraph',
    drBlockPath: path,
    drBlockId: blockId,
  } = element.closest<HTMLElement>('[data-dr-block-path]')?.dataset ?? {}
  return path ? { type: 'block', blockType, path, ...(blockId && { blockId }) } : undefined
}

/**
 * Ids decide when both sides have one, so different ids don't match even at the same path. If
 * either lacks an id, the paths are compared. A record without a block selector gives undefined,
 * which equals no path.
 */
export function marksBlock(annotation: MessageAnnotation, { blockId, path }: BlockSelector): boolean {
  const own = findSelector(annotation, 'block')
  return own?.blockId && blockId ? own.blockId === blockId : own?.path === path
}

export function applyBlockAnnotationMarker(root: Element, annotation: MessageAnnotation) {
  const selector = findSelector(annotation, 'block')
  if (!selector) return
  // A selector with an id is looked up by that alone, with no second try by path.
  const block = root.querySelector<HTMLElement>(
    selector.blockId
      ? `[data-dr-block-id="${CSS.escape(selector.blockId)}"]`
      : `[data-dr-block-path="${CSS.escape(selector.path)}"]`,
  )
  if (!block) return
  block.dataset.drBlockAnnotated = 'true'
  block.style.backgroundColor = annotationColorToCss(annotation.style?.color)
  block.style.boxShadow = 'inset 0 0 0 1px color-mix(in srgb, var(--info) 22%, transparent)'
}

function unmark(root: Element, attribute: string, tag = '') {
  for (const element of root.querySelectorAll<HTMLElement>(`${tag}[${attribute}="true"]`)) {
    element.removeAttribute(attribute)
    element.style.backgroundColor = ''
    element.style.boxShadow = ''
  }
}

export const clearBlockAnnotationMarkers = (root: Element) => unmark(root, 'data-dr-block-annotated')

/** Takes out marks that were written into the text itself. The layer writes none, and an answer can't forge one. */
export function clearAnnotationMarks(root: Element) {
  unmark(root, 'data-dr-annotation-inline-code', 'code')
  for (const mark of root.querySelectorAll('span[data-dr-annotation-id]')) {
    // Read before the replacement, which detaches the mark and leaves it without a parent.
    const parent = mark.parentNode
    // The number must go first, or `textContent` would carry it into the answer's text.
    mark.querySelector('[data-dr-annotation-index]')?.remove()
    mark.replaceWith(mark.textContent)
    // Joins the text pieces left side by side into one node again.
    parent?.normalize()
  }
}

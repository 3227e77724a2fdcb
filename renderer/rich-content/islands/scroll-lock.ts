/**
 * Keeps the page from scrolling while anyone holds the lock. The first holder changes the body's
 * style and installs listeners that cancel wheel, touch and scroll keys; the last release undoes
 * both. Count and undo function are shared by the whole module, so each acquire needs exactly one
 * release.
 */
const SCROLL_KEYS = new Set(['ArrowUp', 'ArrowDown', 'PageUp', 'PageDown', 'Home', 'End', ' ', 'Spacebar'])
const INPUTS_WITHOUT_TEXT = new Set([
  'button',
  'checkbox',
  'color',
  'file',
  'hidden',
  'image',
  'radio',
  'range',
  'reset',
  'submit',
])

function isEditableTarget(target: EventTarget | null) {
  if (target instanceof HTMLInputElement) return !INPUTS_WITHOUT_TEXT.has(target.type)
  return target instanceof HTMLTextAreaElement || (target instanceof HTMLElement && target.isContentEditable)
}

/** The pages scroll in boxes of their own, which the body's style does not reach. */
function installGlobalScrollBlockers() {
  const listeners = new AbortController()
  // Browsers may treat wheel and touch listeners on the window as passive, and `preventDefault`
  // would then do nothing.
  const options = { capture: true, passive: false, signal: listeners.signal }
  const cancel = (event: Event) => event.preventDefault()
  const cancelScrollKey = (event: KeyboardEvent) => {
    if (SCROLL_KEYS.has(event.key) && !isEditableTarget(event.target)) event.preventDefault()
  }
  window.addEventListener('wheel', cancel, options)
  window.addEventListener('touchmove', cancel, options)
  window.addEventListener('keydown', cancelScrollKey, options)
  return () => listeners.abort()
}

let holders = 0
let unlock: (() => void) | undefined

/** Nothing scrolls until each call has had its `releaseBodyScrollLock`. */
export function acquireBodyScrollLock() {
  // Later holders only count; saving the style again would record "hidden" as the value to
  // restore.
  if (holders++ > 0) return
  const { style } = document.body
  const { overflow, touchAction } = style
  Object.assign(style, { overflow: 'hidden', touchAction: 'none' })
  const removeBlockers = installGlobalScrollBlockers()
  unlock = () => {
    Object.assign(style, { overflow, touchAction })
    removeBlockers()
  }
}

export function releaseBodyScrollLock() {
  // A release without a holder is ignored, so the count never falls below zero.
  if (holders > 0 && --holders === 0) unlock?.()
}

const focus = () => document.querySelector<HTMLElement>('[aria-label="消息输入"] [contenteditable="true"]')?.focus()

const isMenuOpen = () => document.querySelector('[role="menu"]') !== null

/** Puts the caret into the page's one composer, so that whoever has just opened a conversation can write. */
export function focusComposer() {
  // A menu holds the focus while it is open, and gives it back to its button just after that.
  const whenMenuIsGone = () => void (isMenuOpen() ? setTimeout(whenMenuIsGone, 20) : setTimeout(focus))
  if (isMenuOpen()) whenMenuIsGone()
  else focus()
}

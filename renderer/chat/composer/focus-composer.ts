/** Puts the caret into the page's one composer, so that whoever has just opened a conversation can write. */
export function focusComposer() {
  document.querySelector<HTMLElement>('[aria-label="消息输入"] [contenteditable="true"]')?.focus()
}

/** Undoes percent-encoding. A text that was escaped badly, or not at all, is taken as it stands. */
export function decodeUriText(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}

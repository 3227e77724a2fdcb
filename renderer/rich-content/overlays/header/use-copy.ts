import { useEffect, useState } from 'react'

const SHOWN_FOR = 2_000

/** Copies a text; `copied` is true for a moment after it worked. */
export function useCopy() {
  const [copies, setCopies] = useState(0)
  useEffect(() => {
    if (copies === 0) return
    const timer = setTimeout(() => setCopies(0), SHOWN_FOR)
    return () => clearTimeout(timer)
  }, [copies])
  const copy = async (text: string) => {
    // An empty text would only empty the clipboard.
    if (!text) return
    try {
      await navigator.clipboard.writeText(text)
      setCopies(count => count + 1)
    } catch (error) {
      console.error('Failed to copy:', error)
    }
  }
  return { copied: copies > 0, copy }
}

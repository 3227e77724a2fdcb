import { useEffect, useState } from 'react'

/**
 * What a search field holds, and what is searched for: the same after a pause, but never the letters of a word that an
 * input method still composes. An emptied field counts at once. Spread `field` onto the `SearchField`.
 */
export function useSearchText(delay: number) {
  const [value, onValueChange] = useState('')
  const [composing, onComposingChange] = useState(false)
  const [applied, setApplied] = useState('')
  if (value === '' && applied !== '') setApplied('')
  useEffect(() => {
    if (composing) return
    const timer = setTimeout(() => setApplied(value), delay)
    return () => clearTimeout(timer)
  }, [value, composing, delay])
  return { applied, field: { value, onValueChange, onComposingChange } }
}

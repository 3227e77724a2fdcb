import { useState } from 'react'
import type { ViewMode } from '../../ui'

/** Cards or table, as the user has last chosen for this list. */
export function useViewMode(storageKey: string) {
  const [value, setValue] = useState<ViewMode>(() => (localStorage.getItem(storageKey) === 'table' ? 'table' : 'card'))
  const onValueChange = (mode: ViewMode) => {
    setValue(mode)
    localStorage.setItem(storageKey, mode)
  }
  return { value, onValueChange }
}

import { useState } from 'react'

/** Which item an overlay shows. Each opening begins at the item that its host shows. */
export function useOverlayItem(isOpen: boolean, initialIndex: number, count: number) {
  const [index, select] = useState(initialIndex)
  const [opening, setOpening] = useState({ isOpen, initialIndex })
  if (opening.isOpen !== isOpen || opening.initialIndex !== initialIndex) {
    setOpening({ isOpen, initialIndex })
    select(initialIndex)
  }
  return { index: Math.max(0, Math.min(index, count - 1)), select }
}

import { useEffect, useState, useSyncExternalStore } from 'react'
import { useLocation } from 'react-router'

const STORAGE_KEY = 'drellis-app-sidebar-expanded'

/** Here the page needs the whole width, as in a large zoom. */
const narrowWindow = matchMedia('(max-width: 56rem)')

const followWindow = (onChange: () => void) => {
  narrowWindow.addEventListener('change', onChange)
  return () => narrowWindow.removeEventListener('change', onChange)
}

function read() {
  try {
    return JSON.parse(localStorage.getItem(STORAGE_KEY) ?? 'true') !== false
  } catch {
    return true
  }
}

/**
 * Whether the left menu is unfolded, and what flips it. The choice survives a restart. In a narrow window the menu is
 * folded; there it lies over the page, until something is chosen or pressed beside it.
 */
export function useSidebarExpanded() {
  const [isWanted, setWanted] = useState(read)
  const [isOver, setOver] = useState(false)
  const isNarrow = useSyncExternalStore(followWindow, () => narrowWindow.matches)
  const { pathname } = useLocation()
  // biome-ignore lint/correctness/useExhaustiveDependencies: whoever has chosen a page wants to see it.
  useEffect(() => setOver(false), [pathname, isNarrow])
  const toggle = () => {
    if (isNarrow) return setOver(!isOver)
    setWanted(!isWanted)
    try {
      localStorage.setItem(STORAGE_KEY, JSON.stringify(!isWanted))
    } catch (error) {
      console.warn('Save sidebar state error:', error)
    }
  }
  return { expanded: isNarrow ? isOver : isWanted, isNarrow, toggle }
}

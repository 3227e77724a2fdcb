import { useState } from 'react'

const STORAGE_KEY = 'drellis-app-sidebar-expanded'

function read() {
  try {
    return JSON.parse(localStorage.getItem(STORAGE_KEY) ?? 'true') !== false
  } catch {
    return true
  }
}

/** Whether the left menu is unfolded, and what flips it. The choice survives a restart. */
export function useSidebarExpanded() {
  const [expanded, setExpanded] = useState(read)
  const toggle = () => {
    setExpanded(!expanded)
    try {
      localStorage.setItem(STORAGE_KEY, JSON.stringify(!expanded))
    } catch (error) {
      console.warn('Save sidebar state error:', error)
    }
  }
  return [expanded, toggle] as const
}

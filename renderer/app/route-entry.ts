import type { ReactNode } from 'react'

export interface RouteEntry {
  /** Absolute, or a part below the parent's path; ":wkpCode" stands for any one part. */
  path?: string
  /** The child that is drawn at the parent's own path. */
  index?: true
  /** The label in the menu. */
  name?: string
  element: ReactNode
  children?: RouteEntry[]
  menuPosition?: 'top' | 'bottom'
  /** Smaller comes first; without one, last. */
  sort?: number
  hideInMenu?: boolean
  icon?: ReactNode
}

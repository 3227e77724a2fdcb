import type { RouteEntry } from '../route-entry'

export interface MenuPlace extends RouteEntry {
  /** The whole path. */
  key: string
  parentPath: string
}

/** Joins two route paths. */
export function resolvePath(first = '', second = '') {
  if (first === '/' && second.startsWith('/')) return second
  return first + (first.endsWith('/') || second.startsWith('/') ? '' : '/') + second
}

/** The shown entries of one group in one flat list, children after their parent. */
export function getMenus(
  menuPosition: 'top' | 'bottom',
  entries: readonly RouteEntry[],
  parentPath = '/',
): MenuPlace[] {
  const orderOf = ({ sort = Number.MAX_SAFE_INTEGER }: RouteEntry) => sort
  return entries
    .filter(entry => !entry.hideInMenu && entry.menuPosition === menuPosition)
    .sort((a, b) => orderOf(a) - orderOf(b))
    .flatMap(entry => {
      const key = resolvePath(parentPath, entry.path)
      return [{ ...entry, key, parentPath }, ...getMenus(menuPosition, entry.children ?? [], key)]
    })
}

/** The key of the entry that belongs to an address. */
export function getSelectedMenuKey(pathname: string) {
  if (pathname === '/ai' || pathname.startsWith('/ai-workspaces/')) return '/ai-workspaces'
  if (pathname.startsWith('/ai-agents/')) return '/ai-agents'
  return pathname.startsWith('/discover') ? '/discover' : pathname
}

/** Whether code is worth fetching before the entry is chosen. */
export const isAiSessionRoute = (path = '', parentPath = '/') =>
  ['/ai-workspaces', '/ai-agents'].includes(resolvePath(parentPath, path))

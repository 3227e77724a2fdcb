/*
 * Checks how nested routes become a flat menu, how their paths are joined, and which entry an
 * address selects. Only `path`, `sort`, `menuPosition`, `hideInMenu` and `children` matter to the
 * list.
 */
import { describe, expect, it } from 'vitest'
import type { RouteEntry } from '../route-entry'
import { getMenus, getSelectedMenuKey, resolvePath } from './menu-entries'

const entry = (path: string, more: Partial<RouteEntry> = {}): RouteEntry => ({
  path,
  element: path,
  menuPosition: 'top',
  ...more,
})

it('lists the shown entries of a group by their order, each followed by its children', () => {
  const entries = [
    entry('/last'),
    entry('/second', { sort: 20, children: [entry('inner'), entry('other group', { menuPosition: 'bottom' })] }),
    entry('/first', { sort: 5 }),
    entry('/also-second', { sort: 20 }),
    entry('/hidden', { sort: 1, hideInMenu: true, children: [entry('never seen')] }),
    entry('/nowhere', { menuPosition: undefined }),
  ]
  // Equal numbers keep their given order, so `/second` stays before `/also-second`, and an entry
  // without a number goes last. A hidden parent takes its children along.
  expect(getMenus('top', entries).map(({ key }) => key)).toEqual([
    '/first',
    '/second',
    '/second/inner',
    '/also-second',
    '/last',
  ])
  // The one bottom entry has a parent in the top group, so the search never gets down to it.
  expect(getMenus('bottom', entries)).toEqual([])
})

describe('paths', () => {
  it.each([
    ['/', '/ai-workspaces', '/ai-workspaces'],
    ['/discover', 'apps', '/discover/apps'],
    ['/', 'apps', '/apps'],
  ])('%s and %s give %s', (first, second, path) => expect(resolvePath(first, second)).toBe(path))

  // `/ai-settings` shares its beginning with `/ai` but must keep its own key.
  it.each([
    ['/ai', '/ai-workspaces'],
    ['/ai-workspaces/w1/chat', '/ai-workspaces'],
    ['/ai-settings', '/ai-settings'],
    ['/discover/apps', '/discover'],
    ['/person', '/person'],
  ])('%s selects %s', (pathname, key) => expect(getSelectedMenuKey(pathname)).toBe(key))
})

const SIDEBAR_WIDTH_STORAGE_KEY = 'ai-workbench.sidebarWidth'
const SIDEBAR_WIDTH_MIN = 320
const SIDEBAR_WIDTH_MAX = 1200
const SIDEBAR_WIDTH_DEFAULT = 380
const MIN_MAIN_CONTENT_WIDTH = 480

/** In a narrower row the sidebar lies over the conversation. One that is not drawn has no width. */
export const hasRoomForSidebar = (rowWidth: number): boolean =>
  rowWidth === 0 || rowWidth >= MIN_MAIN_CONTENT_WIDTH + SIDEBAR_WIDTH_MIN

export const clampSidebarWidth = (width: number, limit = SIDEBAR_WIDTH_MAX): number =>
  Math.max(SIDEBAR_WIDTH_MIN, Math.min(width, limit))

/** The conversation keeps half the row and its least width, unless the sidebar would fall below its own. */
export function calculateMaxSidebarWidth(rowWidth = 0): number {
  if (!Number.isFinite(rowWidth) || rowWidth <= 0) return SIDEBAR_WIDTH_MAX
  return clampSidebarWidth(Math.min(rowWidth - MIN_MAIN_CONTENT_WIDTH, Math.floor(rowWidth / 2)))
}

export function readStoredWidth(): number {
  const stored = Number.parseInt(globalThis.localStorage?.getItem(SIDEBAR_WIDTH_STORAGE_KEY) ?? '', 10)
  return Number.isNaN(stored) ? SIDEBAR_WIDTH_DEFAULT : clampSidebarWidth(stored)
}

export function writeStoredWidth(width: number) {
  try {
    localStorage.setItem(SIDEBAR_WIDTH_STORAGE_KEY, String(width))
  } catch {
    // It still holds while the page is open.
  }
}

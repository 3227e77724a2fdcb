export const MIB = 1024 * 1024

/** "2MB", as messages have it. */
export const inMegabytes = (bytes: number): string => `${bytes / MIB}MB`

/** In characters. */
export const MAX_PARTNER_NAME = 30
/** Of the pictures that users give partners and apps. */
export const MAX_ICON_BYTES = 2 * MIB
/** A page holds a whole file while it shows it. */
export const MAX_PREVIEW_BYTES = 32 * MIB
export const MAX_TEXT_PREVIEW_BYTES = 2 * MIB
/** Conversations in one answer. */
export const MAX_SESSION_PAGE = 200

export const ZIP_UTF8_FLAG = 0x0800
export const ZIP_MAX_TEMPLATE_ENTRIES = 2_000
/** One more would be the mark of a Zip64 archive. */
export const ZIP_MAX_SKILL_ENTRIES = 65_534
export const ZIP_MAX_TEMPLATE_UNCOMPRESSED_BYTES = 256 * 1024 * 1024

/** "a" and "a/b" for "a/b/c". */
export const foldersOnTheWay = (name: string): string[] =>
  [...name.matchAll(/\//g)].map(({ index }) => name.slice(0, index))

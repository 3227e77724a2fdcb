import { cutText } from '../../../common/cut-text'

/** More than any row shows. */
const LONGEST_LINE = 1_000

const STEPS: [pattern: RegExp, replacement: string][] = [
  [/```(?:\w+)?\n?([\s\S]*?)```/g, '$1'],
  [/`([^`]+)`/g, '$1'],
  [/^#{1,6}\s+/gm, ''],
  [/\*\*([^*]+)\*\*/g, '$1'],
  [/(?<![\w*])\*(?!\s)([^*]+)\*/g, '$1'],
  [/(?<![\p{L}\d_/])__([^_]+)__(?![\p{L}\d_]|\.\w)/gu, '$1'],
  [/(?<![\p{L}\d_/])_([^_]+)_(?![\p{L}\d_]|\.\w)/gu, '$1'],
  [/!\[[^\]]*\]\([^)]*\)/g, ''],
  [/\[([^\]]+)\]\([^)]*\)/g, '$1'],
  [/^>\s*/gm, ''],
  [/^-{3,}$/gm, ''],
  [/\s+/g, ' '],
]

/** The beginning of a Markdown text as one plain line. Underscores in names are no emphasis. */
export const stripMarkdown = (text: string): string =>
  STEPS.reduce((rest, [pattern, replacement]) => rest.replace(pattern, replacement), cutText(text, LONGEST_LINE)).trim()

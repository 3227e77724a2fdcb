const STEPS: [pattern: RegExp, replacement: string][] = [
  [/```(?:\w+)?\n?([\s\S]*?)```/g, '$1'],
  [/`([^`]+)`/g, '$1'],
  [/^#{1,6}\s+/gm, ''],
  [/\*\*([^*]+)\*\*/g, '$1'],
  [/\*([^*]+)\*/g, '$1'],
  [/__([^_]+)__/g, '$1'],
  [/_([^_]+)_/g, '$1'],
  [/!\[[^\]]*\]\([^)]*\)/g, ''],
  [/\[([^\]]+)\]\([^)]*\)/g, '$1'],
  [/^>\s*/gm, ''],
  [/^-{3,}$/gm, ''],
  [/\s+/g, ' '],
]

/** Markdown as one line of plain text. */
export const stripMarkdown = (text: string): string =>
  STEPS.reduce((rest, [pattern, replacement]) => rest.replace(pattern, replacement), text).trim()

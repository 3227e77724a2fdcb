import { z } from 'zod'
import { isRecord } from '../../common/is-record'

/** The colour of a status, a label or a source: one of the system's own, or one for light and dark pages each. */
export type EntityColor = string | { light: string; dark?: string }

export const SYSTEM_COLOR_NAMES: readonly string[] = [
  'accent',
  'info',
  'warning',
  'success',
  'error',
  'destructive',
  'foreground',
]

const SYSTEM_COLOR_PATTERN = /^([a-z]+)(?:\/(\d+))?$/
const CSS_COLOR_PATTERNS = [
  /^#([0-9A-Fa-f]{3}|[0-9A-Fa-f]{6}|[0-9A-Fa-f]{8})$/,
  /^oklch\(\s*[\d.]+\s+[\d.]+\s+[\d.]+(\s*\/\s*[\d.]+%?)?\s*\)$/,
  /^rgba?\(\s*\d+\s*,\s*\d+\s*,\s*\d+(\s*,\s*[\d.]+)?\s*\)$/,
  /^hsla?\(\s*\d+\s*,\s*\d+%\s*,\s*\d+%(\s*,\s*[\d.]+)?\s*\)$/,
]

/** A system colour's name, with an opacity from 0 to 100 if wanted: "foreground/50". */
export function isValidSystemColor(text: string): boolean {
  const [, name = '', opacity = '0'] = SYSTEM_COLOR_PATTERN.exec(text) ?? []
  return SYSTEM_COLOR_NAMES.includes(name) && Number(opacity) <= 100
}

export const isValidCSSColor = (text: string): boolean => CSS_COLOR_PATTERNS.some(pattern => pattern.test(text))

export const EntityColorSchema = z.custom<EntityColor>().superRefine((value: unknown, context) => {
  for (const message of colorProblems(value)) context.addIssue({ code: 'custom', message })
})

function colorProblems(value: unknown): string[] {
  if (typeof value === 'string') {
    if (isValidSystemColor(value)) return []
    return [
      `Invalid color "${value}". System colors: ${SYSTEM_COLOR_NAMES.join(', ')} (with optional /opacity 0-100). Examples: "accent", "foreground/50". For custom hex colors use an object: { "light": "#RRGGBB" }. See statuses.md for full color format reference.`,
    ]
  }
  if (!isRecord(value)) {
    return [
      `Invalid color value (got ${typeof value}). Must be a system color string ("accent", "foreground/50") or a custom color object ({ "light": "#hex", "dark?": "#hex" }). See statuses.md for full color format reference.`,
    ]
  }
  const { light, dark } = value
  if (typeof light !== 'string') {
    return [
      'Custom color object requires a "light" field with a valid CSS color. Example: { "light": "#EF4444", "dark": "#F87171" }. Supported formats: #RGB, #RRGGBB, #RRGGBBAA, oklch(...), rgb(...), hsl(...).',
    ]
  }
  const problems: string[] = []
  if (!isValidCSSColor(light)) {
    problems.push(
      `Invalid "light" color "${light}". Supported CSS formats: #RGB, #RRGGBB, #RRGGBBAA, oklch(L C H), rgb(r, g, b), hsl(h, s%, l%). Example: "#EF4444" or "oklch(0.7 0.15 20)".`,
    )
  }
  if (dark !== undefined && !(typeof dark === 'string' && isValidCSSColor(dark))) {
    problems.push(
      `Invalid "dark" color "${dark}". Must be a valid CSS color (same formats as "light"). Omit "dark" entirely to auto-derive from light (+30% brightness).`,
    )
  }
  return problems
}

import { type EntityColor, SYSTEM_COLOR_NAMES } from '../entity-color'
import type { LabelDefinition } from '../schemas/label-schema'

/** Older configurations hold styling class names or a plain hex text. Nothing for a value that stays as it is. */
export function migrateColorValue(value: unknown): EntityColor | undefined {
  if (typeof value !== 'string') return undefined
  const className = value.startsWith('text-') ? value.slice('text-'.length) : ''
  if (SYSTEM_COLOR_NAMES.includes(className)) return className
  const opacity = /^foreground\/(\d+)$/.exec(className)?.[1]
  if (opacity) return `foreground/${Math.min(100, Number(opacity))}`
  return /^#([0-9a-f]{6}|[0-9a-f]{8})$/i.test(value) ? { light: value } : undefined
}

/** Brings the colours into today's form in place, and tells whether any changed. */
export function migrateStatusColors(config: { statuses: { color?: EntityColor }[] }): boolean {
  return migrateColors(config.statuses)
}

export function migrateLabelColors(config: { labels: LabelDefinition[] }): boolean {
  const migrateLevel = (labels: LabelDefinition[]): boolean => {
    const changed = labels.map(({ children }) => migrateLevel(children ?? []))
    return migrateColors(labels) || changed.includes(true)
  }
  return migrateLevel(config.labels)
}

function migrateColors(items: { color?: EntityColor }[]): boolean {
  let hasChanged = false
  for (const item of items) {
    const color = migrateColorValue(item.color)
    if (color === undefined) continue
    item.color = color
    hasChanged = true
  }
  return hasChanged
}

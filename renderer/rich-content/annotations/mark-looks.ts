import type { FollowUpState } from './annotation-notes'

const COLOURS = new Map([
  ['green', 'rgba(74, 222, 128, 0.10)'],
  ['blue', 'rgba(96, 165, 250, 0.10)'],
  ['pink', 'rgba(244, 114, 182, 0.10)'],
  ['purple', 'rgba(168, 85, 247, 0.10)'],
])

/** "yellow", which every new record has, is drawn in the theme's own colour, and so is an unknown one. */
export const annotationColorToCss = (name = 'yellow') =>
  COLOURS.get(name.toLowerCase()) ?? 'color-mix(in srgb, var(--info) 10%, transparent)'

export const RECT_LOOKS: Record<FollowUpState, string> = {
  none: '',
  // The utility would put five shadows together, for each of a thousand lines.
  pending: '[box-shadow:var(--shadow-tinted)]',
  sent: 'opacity-58',
}

export const CHIP_LOOKS: Record<FollowUpState, string> = {
  none: 'bg-[color-mix(in_srgb,var(--info)_30%,var(--background))] text-[rgba(15,23,42,0.95)] hover:bg-foreground/6',
  pending:
    'bg-[color-mix(in_srgb,var(--info)_34%,var(--background))] text-[rgba(15,23,42,0.95)] shadow-tinted hover:bg-foreground/10',
  sent: 'bg-[color-mix(in_srgb,var(--info)_14%,var(--background))] text-foreground hover:bg-foreground/5',
}

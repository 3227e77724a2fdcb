/**
 * Class names shared by the settings controls, so that labels, descriptions and spacing look
 * alike.
 */
export const settingsUI = {
  label: 'block font-medium text-sm',
  description: 'block text-muted-foreground text-xs',
  descriptionSmall: 'block text-[11px] text-muted-foreground leading-4',
  labelDescriptionGap: 'mt-0.5',
  labelGroup: 'min-w-0 flex-1',
}

/**
 * Outside a card the side padding is dropped.
 */
export const rowSpacing = (inCard: boolean): string => (inCard ? 'px-4 py-3' : 'py-3')

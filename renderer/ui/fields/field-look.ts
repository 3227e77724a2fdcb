/** The frame that all fields share. A field whose input lies deeper adds `fieldFocusInside`. */
export const fieldLook =
  'w-full min-w-0 rounded-md border border-field-border bg-background text-foreground text-sm outline-none transition-[border-color,box-shadow] hover:border-foreground-30 aria-invalid:border-destructive disabled:border-border disabled:bg-foreground-3 disabled:text-muted-foreground'

/**
 * For a control that takes the focus itself, such as `Input`. An invalid one keeps its destructive
 * colour when focused.
 */
export const fieldFocus =
  'focused:border-brand focused:ring-3 focused:ring-brand/15 aria-invalid:focused:border-destructive aria-invalid:focused:ring-destructive/12'

/**
 * For a frame around the real input. The frame is never disabled or invalid itself, so the
 * matching variants in `fieldLook` do not apply and `has-` reads those states from inside.
 */
export const fieldFocusInside =
  'field-focused:border-brand field-focused:ring-3 field-focused:ring-brand/15 has-[[aria-invalid=true]]:border-destructive has-[[aria-invalid=true]]:field-focused:border-destructive has-[[aria-invalid=true]]:field-focused:ring-destructive/12 has-[input:disabled,textarea:disabled]:border-border has-[input:disabled,textarea:disabled]:bg-foreground-3'

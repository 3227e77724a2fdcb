/*
 * Places a menu select at the end of a settings row, with the select's label as the visible text
 * of the row.
 */
import { SettingsMenuSelect, type SettingsMenuSelectProps } from './settings-menu-select'
import { SettingsRow } from './settings-row'

export interface SettingsMenuSelectRowProps<V extends string> extends SettingsMenuSelectProps<V> {
  description?: string
  inCard?: boolean
}

/**
 * The className is taken out for the row and doesn't reach the select's button.
 */
export const SettingsMenuSelectRow = <V extends string>({
  description,
  className,
  inCard,
  ...select
}: SettingsMenuSelectRowProps<V>) => (
  <SettingsRow wraps label={select.label} description={description} className={className} inCard={inCard}>
    <SettingsMenuSelect {...select} />
  </SettingsRow>
)

type Section = string | false | undefined

/** Joins what there is to say, with a blank line between the sections. */
export const joinSections = (sections: readonly Section[]): string =>
  sections
    .map(section => (section || '').trim())
    .filter(Boolean)
    .join('\n\n')

/** Puts values in the place of names such as "%YEAR%". What a value holds is not looked at again. */
export const fillPlaceholders = (text: string, values: Readonly<Record<string, string>>): string =>
  text.replace(/%([A-Z_]+)%/g, (placeholder, name: string) => values[name] ?? placeholder)

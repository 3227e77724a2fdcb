/** No real value begins with it, so the entry that adds a value is told apart from all others. */
export const CREATE_VALUE_PREFIX = '\0create:'

/** Trimmed, without blanks and repetitions, in the order of their first occurrence. */
export const uniqueValues = (values: readonly string[]) => [
  ...new Set(values.map(value => value.trim()).filter(value => value !== '')),
]

/** What somebody typed or pasted, parted at Latin and Chinese commas. */
export const splitAtCommas = (text: string) => uniqueValues(text.split(/[,，]/))

/** The words of a text that can't be read with certainty, without quotes. Between quotes everything is one word. */
export const scanPlainWords = (text: string): string[] =>
  Array.from(text.matchAll(/'([^']+)'|"([^"]+)"|([^\s'";|&()<>]+)/g), ([, single, double, bare]) =>
    (single ?? double ?? bare ?? '').trim(),
  ).filter(word => word !== '')

/** Programs take these signs, also as wide as a Chinese character, for the beginning of a formula. */
const FORMULA = /^[=+\-@\t\r＝＋－＠]/
/** An amount with its sign, a telephone number and a row of dashes look like formulas, and are none. */
const NUMBER = /^[+-](?:[+-]*|[$€£¥]?[\d(][\d, ()-]*(?:\.\d+)?(?:e[+-]?\d+)?%?)$/i

/** Text of a stranger for a spreadsheet, which would carry it out if it were a formula. */
export const asSpreadsheetText = (text: string): string =>
  FORMULA.test(text) && !NUMBER.test(text) ? `'${text}` : text

import { errorText } from '../../common/error-text'

/** An error's first line only: below it the browser library lists what it did, typed texts included. */
export const reasonOf = (error: unknown): string =>
  (errorText(error).split('\n')[0] ?? '').replace(/^\w+\.\w+: (Error: )?/, '')

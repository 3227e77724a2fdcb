import { errorText } from '../../../common/error-text'

/** The program of a local server has ended too early. */
export class LocalServerError extends Error {
  constructor(
    cause: unknown,
    /** The end of what it wrote to its error output. */
    readonly output: string,
  ) {
    super(errorText(cause), { cause })
  }
}

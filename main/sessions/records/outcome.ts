/**
 * A success has the result's own fields beside the flag.
 */
export type Outcome<Result = unknown> = ({ success: true } & Result) | { success: false; error: string }

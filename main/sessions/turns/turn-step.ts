/** A turn was stopped before its chat began. */
export class TurnStopped extends Error {
  override readonly name = 'TurnStopped'
}

/** Waits for one step of a turn. Fails with `TurnStopped` when the turn must not go on after it. */
export type TurnStep = <Result>(work: Result | Promise<Result>) => Promise<Result>

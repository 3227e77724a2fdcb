import type { AgentEvent } from '../events/agent-event'
import type { RunningTurn } from './running-turn'
import type { TurnHost } from './turn-host'

/** The reader stops at the last event, so everything else is settled before it goes out. */
export function* endTurn(
  host: TurnHost,
  turn: RunningTurn,
  lastEvent: AgentEvent = { type: 'complete' },
): Generator<AgentEvent, undefined, undefined> {
  leaveTurn(host, turn)
  yield* returnSteerMessage(turn)
  yield lastEvent
  return undefined
}

/** From here on messages are for the next turn. */
export function leaveTurn(host: TurnHost, turn: RunningTurn): void {
  if (host.currentTurn === turn) host.currentTurn = null
}

/** Gives back what the model never saw, so that it is sent as a message of its own. */
export function* returnSteerMessage(turn: RunningTurn): Generator<AgentEvent, void, undefined> {
  const message = turn.takeUndelivered()
  if (message) yield { type: 'steer_undelivered', message }
}

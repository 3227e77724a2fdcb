import { useCallback, useLayoutEffect, useRef } from 'react'

type Handler<Arguments extends unknown[], Result> = (...args: Arguments) => Result

/**
 * A handler that never changes and calls the newest one, so that finished turns are not drawn again for a new handler.
 * Where there is none, there is none.
 */
export function useSteadyHandler<A extends unknown[], R>(handler: Handler<A, R>): Handler<A, R>
export function useSteadyHandler<A extends unknown[], R>(
  handler: Handler<A, R> | undefined,
): Handler<A, R | undefined> | undefined
export function useSteadyHandler<A extends unknown[], R>(handler: Handler<A, R> | undefined) {
  const newest = useRef(handler)
  useLayoutEffect(() => {
    newest.current = handler
  })
  const steady = useCallback((...args: A) => newest.current?.(...args), [])
  return handler && steady
}

import { useCallback, useLayoutEffect, useRef } from 'react'

/** A handler that never changes and calls the newest one, so that finished turns are not drawn again for a new handler. */
export function useSteadyHandler<Arguments extends unknown[], Result>(
  handler: (...args: Arguments) => Result,
): (...args: Arguments) => Result {
  const newest = useRef(handler)
  useLayoutEffect(() => {
    newest.current = handler
  })
  return useCallback((...args: Arguments) => newest.current(...args), [])
}

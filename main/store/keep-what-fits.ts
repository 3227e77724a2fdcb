import type { z } from 'zod'
import { log } from '../logging/product-log'

type Container = Record<PropertyKey, unknown> | unknown[]

const reported = new Set<string>()

/**
 * Reads a stored value without what doesn't fit its schema: an optional part alone, and of a part that lacks something
 * all of it. One odd value must not cost the rest. What isn't even the right kind of value gives nothing.
 */
export function keepWhatFits<T>(schema: z.ZodType<T>, value: unknown, label: string): T | undefined {
  let result = schema.safeParse(value)
  const kept = result.success ? value : structuredClone(value)
  while (!result.success) {
    const [issue] = result.error.issues
    const path = issue?.path ?? []
    report(`${label}.${path.join('.')}: ${issue?.message}`)
    if (!removeAt(kept, path)) return undefined
    result = schema.safeParse(kept)
  }
  return result.data
}

/** The configuration is read many times a minute. */
function report(fault: string): void {
  if (reported.has(fault)) return
  reported.add(fault)
  log.warn(`[storage] left out what can't be read: ${fault}`)
}

function removeAt(root: unknown, path: readonly PropertyKey[]): boolean {
  const last = path.at(-1)
  if (last === undefined) return false
  const container = path.slice(0, -1).reduce<unknown>((at, key) => Reflect.get(Object(at), key), root) as Container
  // What is missing can't be removed, but the part that lacks it.
  if (!Object.hasOwn(Object(container), last)) return removeAt(root, path.slice(0, -1))
  if (Array.isArray(container)) container.splice(Number(last), 1)
  else delete container[last]
  return true
}

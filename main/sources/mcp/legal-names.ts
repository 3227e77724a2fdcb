import { sha256 } from '../../../platform/sha256'

// The model's API refuses a whole request over one tool or property with another name, such as a Chinese one.
const PROPERTY_NAME = /^[a-zA-Z0-9_.-]{1,64}$/
/** Twice as much is legal there, but not with most other models, which gateways lead to. */
const LONGEST_TOOL_NAME = 64
const MARK_LENGTH = 8

/** The given names by the names that the model gets for them. Legal ones stay. */
export function legalPropertyNames(names: readonly string[]): Map<string, string> {
  const taken = new Set(names)
  let count = 0
  const nextFreeName = (): string => {
    do count += 1
    while (taken.has(`param_${count}`))
    return `param_${count}`
  }
  return new Map([...taken].map(name => [PROPERTY_NAME.test(name) ? name : nextFreeName(), name]))
}

/**
 * The names of a server's tools by the names that the model gets for them behind the prefix. Permissions are
 * remembered under those, so none may pass to another tool when the server's list changes its order.
 */
export function legalToolNames(names: readonly string[], prefix: string): Map<string, string> {
  const room = Math.max(LONGEST_TOOL_NAME - prefix.length, 2 * MARK_LENGTH)
  const plain = (name: string) => name.replace(/[^\w-]/g, '_')
  const unique = [...new Set(names)]
  const uses = new Map<string, number>()
  for (const name of unique) uses.set(plain(name), (uses.get(plain(name)) ?? 0) + 1)
  return new Map(
    unique.map(name => {
      const isClear = plain(name) === name || (/^\p{ASCII}+$/u.test(name) && uses.get(plain(name)) === 1)
      if (isClear && name.length <= room) return [plain(name), name]
      const readable = name.match(/[a-z\d]+/gi)?.join('_') ?? 'tool'
      return [`${readable.slice(0, room - MARK_LENGTH - 1)}_${sha256(name).slice(0, MARK_LENGTH)}`, name]
    }),
  )
}

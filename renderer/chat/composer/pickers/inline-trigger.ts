/** "@" asks for something to refer to, "/" for a skill. */
export type TriggerKind = 'reference' | 'skill'

export interface InlineTrigger {
  kind: TriggerKind
  /** What was typed after the marker. */
  query: string
}

const MARKERS = [
  { kind: 'skill', pattern: /(?:^|\s)\/([^\s/]*)$/ },
  // Chinese puts no blank before it. Before "/" it would: "输入/输出" is one word.
  { kind: 'reference', pattern: /(?:^|[\s\p{Script=Han}\u3001-\u303f\uff00-\uffef])@([^\s@]*)$/u },
] as const

/** Looks at the end of the text between the last chip and the caret. A marker inside a word, as in an address, is none. */
export function readInlineTrigger(text: string): InlineTrigger | undefined {
  for (const { kind, pattern } of MARKERS) {
    const query = pattern.exec(text)?.[1]
    if (query !== undefined) return { kind, query }
  }
  return undefined
}

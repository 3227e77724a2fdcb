/** With `startsOver` all text before was reasoning, too, and comes again as such. */
export type TextPart = { type: 'text' | 'thinking'; text: string; startsOver?: true }

const OPENING = /^\s*<think\b[^>]*>\s*/i
const CLOSING = /<\/think\s*>/i
const EMPTY_REASONING = /^\s*<\/think\s*>/i
/** On a line of its own. */
const CLOSING_LINE = /(?:^|\n)[ \t]*<\/think>[ \t]*(?=\n|$)/i
const LONGEST_TAG = 100

/**
 * Parts a streamed text from the reasoning that open models write before it, between <think> tags. Text that is only
 * blanks is none.
 */
export class ThinkTags {
  private place: 'beginning' | 'reasoning' | 'text' = 'beginning'
  /** What can't be told yet: blanks, or a piece of a tag. */
  private held = ''
  private hasReasoned = false
  private textSoFar = ''

  /** Some models begin with their reasoning and write only the closing tag: `mayLackOpening`. */
  constructor(private readonly mayLackOpening: boolean) {}

  take(piece: string): TextPart[] {
    if (this.place === 'text') return this.takeText(piece)
    this.held += piece
    return this.place === 'reasoning' ? this.takeReasoning() : this.takeBeginning()
  }

  /** What was held back, when nothing more comes. */
  end(): TextPart[] {
    const { held, place } = this
    this.held = ''
    return held.trim() ? [{ type: place === 'reasoning' ? 'thinking' : 'text', text: held }] : []
  }

  private takeBeginning(): TextPart[] {
    const [opening] = OPENING.exec(this.held) ?? []
    if (opening) {
      this.place = 'reasoning'
      this.hasReasoned = true
      this.held = this.held.slice(opening.length)
      return this.takeReasoning()
    }
    const rest = this.held.replace(EMPTY_REASONING, '')
    this.hasReasoned ||= rest !== this.held
    this.held = rest
    if (mayBecomeTag(rest.trimStart())) return []
    this.place = 'text'
    this.held = ''
    return this.takeText(this.hasReasoned ? rest.trimStart() : rest)
  }

  private takeReasoning(): TextPart[] {
    const closing = CLOSING.exec(this.held)
    const tagStart = this.held.lastIndexOf('<')
    const isOpen = tagStart >= 0 && mayBecomeTag(this.held.slice(tagStart))
    const end = closing?.index ?? (isOpen ? tagStart : this.held.length)
    const text = this.held.slice(0, end)
    this.held = this.held.slice(end + (closing?.[0].length ?? 0))
    const reasoning: TextPart[] = text ? [{ type: 'thinking', text }] : []
    if (!closing) return reasoning
    this.place = 'beginning'
    return [...reasoning, ...this.takeBeginning()]
  }

  private takeText(piece: string): TextPart[] {
    if (!this.mayLackOpening || this.hasReasoned) return [{ type: 'text', text: piece }]
    const searched = Math.max(0, this.textSoFar.length - LONGEST_TAG)
    this.textSoFar += piece
    const closing = piece.includes('>') && CLOSING_LINE.exec(this.textSoFar.slice(searched))
    if (!closing) return [{ type: 'text', text: piece }]
    const text = this.textSoFar.slice(0, searched + closing.index)
    // An example within a code block is no tag.
    if ((text.match(/^\s*```/gm)?.length ?? 0) % 2 === 1) return [{ type: 'text', text: piece }]
    this.hasReasoned = true
    this.place = 'beginning'
    this.held = this.textSoFar.slice(searched + closing.index + closing[0].length)
    return [{ type: 'thinking', text, startsOver: true }, ...this.takeBeginning()]
  }
}

function mayBecomeTag(text: string): boolean {
  const start = text.toLowerCase()
  return ['<think', '</think'].some(
    tag => tag.startsWith(start) || (start.startsWith(tag) && start.length < LONGEST_TAG),
  )
}

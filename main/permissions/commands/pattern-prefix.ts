import { type AST, parseRegExpLiteral } from '@eslint-community/regexpp'

/** Enough for a hint. */
const MAX_TEXT_LENGTH = 1000

/**
 * How many leading characters of the text the pattern can accept. All ways through the pattern are followed at once,
 * as sets of positions, so the time doesn't grow with their number. Zero for a pattern with constructs that this
 * doesn't know.
 */
export function matchLongestPrefix(pattern: string, text: string): number {
  try {
    const { alternatives } = parseRegExpLiteral(new RegExp(pattern)).pattern
    const walk = new PrefixWalk(text.slice(0, MAX_TEXT_LENGTH))
    walk.alternatives(alternatives, new Set([0]))
    return walk.furthest
  } catch {
    return 0
  }
}

type Positions = ReadonlySet<number>

class PrefixWalk {
  furthest = 0
  private readonly tests = new Map<string, RegExp>()

  constructor(private readonly text: string) {}

  alternatives(alternatives: readonly AST.Alternative[], starts: Positions): Positions {
    return new Set(
      alternatives.flatMap(alternative => {
        let ends = starts
        for (const element of alternative.elements) ends = this.element(element, ends)
        return [...ends]
      }),
    )
  }

  private element(element: AST.Element, starts: Positions): Positions {
    switch (element.type) {
      case 'Character':
      case 'CharacterClass':
      case 'CharacterSet':
        return this.character(element.raw, starts)
      case 'Group':
      case 'CapturingGroup':
        return this.alternatives(element.alternatives, starts)
      case 'Quantifier':
        return this.quantifier(element, starts)
      default:
        throw new Error(`"${element.raw}" is not supported`)
    }
  }

  private character(raw: string, starts: Positions): Positions {
    const test = this.tests.get(raw) ?? new RegExp(`^${raw}$`)
    this.tests.set(raw, test)
    const ends = new Set<number>()
    for (const start of starts) {
      const character = this.text[start]
      if (character !== undefined && test.test(character)) ends.add(start + 1)
    }
    this.furthest = Math.max(this.furthest, ...ends)
    return ends
  }

  private quantifier({ min, max, element }: AST.Quantifier, starts: Positions): Positions {
    let current = starts
    for (let count = 0; count < min && current.size > 0; count++) current = this.element(element, current)
    const ends = new Set(current)
    for (let count = min; count < max && current.size > 0; count++) {
      const next = this.element(element, current)
      // What was reached before leads nowhere new.
      current = new Set([...next].filter(position => !ends.has(position)))
      for (const position of current) ends.add(position)
    }
    return ends
  }
}

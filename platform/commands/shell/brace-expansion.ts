const MAX_BRACE_EXPANSIONS = 32

/**
 * The paths that plain comma lists make of a word: a{b,c} gives ab and ac. Undefined for everything else in braces,
 * which shells read differently, and for too many paths.
 */
export function expandShellBraceCandidates(path: string): string[] | undefined {
  let paths = [path]
  while (paths.some(candidate => /[{}]/.test(candidate))) {
    const expanded: string[] = []
    for (const candidate of paths) {
      const [, before = '', list, after = ''] = /^([^{}]*)\{([^{}]*)\}(.*)$/s.exec(candidate) ?? []
      const alternatives = list?.split(',') ?? []
      if (alternatives.length < 2 || alternatives.includes('')) return undefined
      expanded.push(...alternatives.map(alternative => before + alternative + after))
      if (expanded.length > MAX_BRACE_EXPANSIONS) return undefined
    }
    paths = expanded
  }
  return paths
}

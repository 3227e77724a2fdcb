/*
 * Builds the list of code languages once, when the module loads, and answers labels and searches
 * from it. Ids are compared trimmed and in lower case, with null for plain text. Languages of
 * diagrams and formulas are kept out, since other nodes take their fences.
 */
import { bundledLanguages } from '../markdown/grammars'

export interface LanguageOption {
  /** Null is plain text. */
  value: string | null
  label: string
  searchTerms: string[]
}

export const LATEX_LANGUAGES = ['latex', 'math', 'tex', 'katex']
/** Fences in these languages are diagrams and formulas, never code blocks. */
export const VISUAL_LANGUAGES = ['mermaid', ...LATEX_LANGUAGES]

/**
 * The order here is the order in the list; the remaining languages follow by alphabet.
 */
const PRIORITY_LANGUAGES = [
  'typescript',
  'javascript',
  'tsx',
  'jsx',
  'python',
  'json',
  'bash',
  'sql',
  'yaml',
  'markdown',
  'html',
  'css',
]

const LANGUAGE_SEARCH_ALIASES: Readonly<Record<string, string[]>> = {
  javascript: ['js'],
  typescript: ['ts'],
  python: ['py'],
  bash: ['sh', 'shell', 'zsh'],
  yaml: ['yml'],
  markdown: ['md'],
}

const PLAIN_TEXT: LanguageOption = { value: null, label: 'Plain text', searchTerms: ['plain', 'text', 'txt'] }

/**
 * Parts of up to three letters become capitals: "objective-c" splits into "objective" and "c" and
 * gives "Objective C", while "tsx" gives "TSX".
 */
export const formatLanguageLabel = (id: string) =>
  id
    .split(/[-_]/)
    .filter(Boolean)
    .map(part => (part.length <= 3 ? part.toUpperCase() : part.charAt(0).toUpperCase() + part.slice(1)))
    .join(' ')

function buildLanguageOptions(): LanguageOption[] {
  const ids = Object.keys(bundledLanguages).filter(id => !VISUAL_LANGUAGES.includes(id))
  // Filtering the priorities, not the ids, keeps their order and drops those that have no grammar.
  const first = PRIORITY_LANGUAGES.filter(id => ids.includes(id))
  const rest = ids.filter(id => !first.includes(id)).sort((a, b) => a.localeCompare(b))
  return [
    PLAIN_TEXT,
    ...[...first, ...rest].map(id => ({
      value: id,
      label: formatLanguageLabel(id),
      searchTerms: [id, ...(LANGUAGE_SEARCH_ALIASES[id] ?? [])],
    })),
  ]
}

const CODE_LANGUAGE_OPTIONS = buildLanguageOptions()

/**
 * A blank string becomes null too, so it counts as plain text and not as an unknown language.
 */
export const normalizeCodeLanguage = (language?: string | null) => language?.trim().toLowerCase() || null

export function getLanguageLabel(language?: string | null) {
  const value = normalizeCodeLanguage(language)
  return CODE_LANGUAGE_OPTIONS.find(option => option.value === value)?.label ?? value ?? PLAIN_TEXT.label
}

/**
 * Finds the filter anywhere in a label or search term, so "sh" finds Bash by its aliases. An empty
 * filter is part of every text and keeps the whole list.
 */
export function filterLanguageOptions(filter: string) {
  const wanted = filter.trim().toLowerCase()
  return CODE_LANGUAGE_OPTIONS.filter(({ label, searchTerms }) =>
    [label, ...searchTerms].some(text => text.toLowerCase().includes(wanted)),
  )
}

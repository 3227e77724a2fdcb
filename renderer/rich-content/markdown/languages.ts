import { bundledLanguages, GRAMMARS } from './grammars'

/** The language of a file in the code viewer, by the ending of its path. */
export const LANGUAGE_MAP: Readonly<Record<string, string>> = {
  ts: 'typescript',
  tsx: 'typescript',
  js: 'javascript',
  jsx: 'javascript',
  json: 'json',
  md: 'markdown',
  py: 'python',
  rb: 'ruby',
  rs: 'rust',
  go: 'go',
  java: 'java',
  kt: 'kotlin',
  swift: 'swift',
  css: 'css',
  scss: 'scss',
  less: 'less',
  html: 'html',
  xml: 'xml',
  yaml: 'yaml',
  yml: 'yaml',
  sh: 'shell',
  bash: 'shell',
  sql: 'sql',
  graphql: 'graphql',
  dockerfile: 'dockerfile',
  toml: 'toml',
  c: 'c',
  h: 'c',
  cpp: 'cpp',
  hpp: 'cpp',
}

/** What the overlay for any text knows besides. */
const MORE_LANGUAGES: Readonly<Record<string, string>> = {
  ...LANGUAGE_MAP,
  mjs: 'javascript',
  cjs: 'javascript',
  htm: 'html',
  sh: 'bash',
  bash: 'bash',
  zsh: 'bash',
  fish: 'bash',
  php: 'php',
  cs: 'csharp',
  gql: 'graphql',
  ini: 'ini',
  makefile: 'makefile',
}

export const LANGUAGE_ALIASES: Readonly<Record<string, string>> = {
  js: 'javascript',
  ts: 'typescript',
  py: 'python',
  sh: 'bash',
  zsh: 'bash',
  yml: 'yaml',
  rb: 'ruby',
  rs: 'rust',
  kt: 'kotlin',
  'objective-c': 'objc',
  objc: 'objc',
}

const has = Object.hasOwn
const lookUp = (table: Readonly<Record<string, string>>, name: string) => (has(table, name) ? table[name] : undefined)

/** The last part of a path; a name without a dot counts whole, so "Dockerfile" is an ending too. */
const ending = (path: string) => path.slice(path.lastIndexOf('.') + 1).toLowerCase()

export const getLanguageFromPath = (path: string) => lookUp(LANGUAGE_MAP, ending(path)) ?? 'text'
export const detectLanguageFromPath = (path: string) => lookUp(MORE_LANGUAGES, ending(path)) ?? 'text'

/** The language of a text without a name, from its first and last signs. */
export function detectLanguage(content: string): string {
  const trimmed = content.trim()
  if (/^\{[\s\S]*\}$|^\[[\s\S]*\]$/.test(trimmed)) return 'json'
  return /^```(\w+)/.exec(content)?.[1] ?? 'markdown'
}

const resolveAlias = (language: string) => lookUp(LANGUAGE_ALIASES, language) ?? language

export const isValidLanguage = (language: string) => has(bundledLanguages, resolveAlias(language))

/** The language whose colours a text gets, or "text", which has none. */
export function resolveLanguage(language?: string, filePath?: string): string {
  const name = resolveAlias((language || (filePath ? getLanguageFromPath(filePath) : 'text')).toLowerCase())
  return isValidLanguage(name) ? name : 'text'
}

/** How people write the language's name: "TypeScript" for "ts". */
export function languageName(language: string): string {
  const id = resolveAlias(language.toLowerCase())
  return GRAMMARS.find(grammar => grammar.id === id || grammar.aliases.includes(id))?.name ?? language
}

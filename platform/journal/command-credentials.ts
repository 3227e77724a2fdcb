import { redactCredentialText } from './redaction'

const MASK = '***'

/** What stands before a key or a password, also as the end of a longer name. */
const NAME =
  '(?:token|secret|passw(?:or)?d|passphrase|credentials?|pwd|[_-]pass|(?:api|access|account|auth|private|secret)[_-]?key)'

/** Neither a variable, a file, an option, a placeholder nor a word that says what follows. */
const VALUE = '(?![$<@%*~./-]|(?:basic|bearer|false|none|null|token|true)\\b)([^\\s"\'`&|;<>(),]{4,})'

const NAMED = [
  // API_KEY=…, --token=…, ?access_token=…
  `${NAME}=["']?${VALUE}`,
  // --password …
  `(?<!\\S)--?[\\w-]{0,40}?${NAME}\\s+["']?${VALUE}`,
  // "password": "…"
  `${NAME}["']\\s*:\\s*["']${VALUE}`,
  // X-Api-Key: …
  `(?:authorization|cookie|-(?:key|secret|token)):\\s*(?:(?:basic|bearer|token)\\s+)?${VALUE}`,
  // https://user:…@host
  '://[^\\s/:@"\']*:([^\\s/@"\'$<{]+)@',
  // What some programs take behind a short option. Numbers there are a user and a group.
  `(?<!\\S)-u\\s*["']?[^\\s:"'$]+:(?!\\d+\\b)${VALUE}`,
  `\\bmysql\\w*\\s(?:[^|;&\\n]{0,200}?\\s)?-p["']?${VALUE}`,
  `\\bsshpass\\s+-p\\s*["']?${VALUE}`,
].map(source => new RegExp(source, 'gi'))

/** Keys that show by their beginning whose they are. */
const KNOWN = new RegExp(
  [
    'gh[oprsu]_\\w{20,}|github_pat_\\w{20,}|glpat-[\\w-]{16,}|npm_\\w{30,}|hf_\\w{30,}',
    '(?:AKIA|ASIA)[A-Z\\d]{16}|LTAI\\w{12,}|AKID\\w{13,}|AIza[\\w-]{30,}',
    'xox[a-z]-[\\w-]{10,}|[rs]k_(?:live|test)_\\w{10,}|eyJ[\\w-]{10,}\\.eyJ[\\w.-]{10,}',
  ]
    .map(alternatives => `\\b(?:${alternatives})`)
    .join('|'),
  'g',
)

/** The keys and passwords in a command line, as far as their place or their form shows them. */
export const findCommandCredentials = (command: string): string[] => [
  ...new Set(
    [...NAMED, KNOWN].flatMap(pattern => Array.from(command.matchAll(pattern), ([key, value = key]) => value)),
  ),
]

/** Masks them, and now and then an ordinary word too. */
export const redactCommandText = (command: string): string =>
  redactCredentialText(findCommandCredentials(command).reduce((text, key) => text.replaceAll(key, MASK), command))

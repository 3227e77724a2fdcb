/*
 * Sorts the arguments of searchers, filters, interpreters, editors and database clients into plain
 * text and scripts, and pulls out of a script the commands it would start. The `texts` functions
 * return positions in the arguments, not the words; they find them through readArguments with an
 * option table or by looking behind a switch. The `findScriptCommands` functions take a script as
 * one string and match patterns in it without parsing the language. Small builders make the
 * records that related programs share, and the table at the end extends them where a program
 * differs.
 */
import { quoteShellArgument } from '../shell/quote'
import { getDangerousAwkReason } from './awk'
import { type KnownOptions, readArguments } from './option-reader'
import {
  type Arguments,
  findOptionTexts,
  hasArgument,
  hasFlag,
  NO_TEXTS,
  named,
  operandsOf,
  type Program,
  type TextArguments,
} from './program'

const DIGITS = '0123456789'

/**
 * The place of a string in `long` tells how many words its options take: none for the first, one
 * for the second. "--color" stands in the first here but in the second for ripgrep, where its
 * value is a word of its own.
 */
const GREP: KnownOptions = {
  flags: `abcEFGHhIiLlnoPqRrsTUvwxyZz${DIGITS}`,
  withValue: 'ABCDdem',
  long: [
    '--color --colour --count --extended-regexp --files-with-matches --fixed-strings --ignore-case --invert-match ' +
      '--line-number --no-filename --only-matching --perl-regexp --quiet --recursive --text --word-regexp',
    '--after-context --before-context --context --exclude --exclude-dir --include --max-count --regexp',
  ],
}

const RIPGREP: KnownOptions = {
  flags: `0.acFHIiLlNnoPpqSsUuvwxz${DIGITS}`,
  withValue: 'ABCEeGgjMmrTt',
  long: [
    '--count --files-with-matches --fixed-strings --heading --hidden --ignore-case --json --line-number --multiline ' +
      '--no-heading --no-ignore --only-matching --pcre2 --smart-case --stats --vimgrep --word-regexp',
    '--after-context --before-context --color --context --glob --iglob --max-count --max-depth --regexp --replace ' +
      '--sort --type --type-not',
  ],
}

/** The first word is what to search for, unless an option has named it. */
export const findPattern =
  (options: KnownOptions) =>
  (args: Arguments): TextArguments => {
    const read = readArguments(args, options)
    // Without a reading nobody knows which word is an option's value, so the first one without a
    // dash is passed on as a script instead of as text.
    if (!read) return { scripts: args.flatMap((arg, index) => (arg.startsWith('-') ? [] : index)).slice(0, 1) }
    const named = read.valuesOf('-e', '--regexp')
    // In "-efoo" the pattern is part of the option's word. It must still count as named, or "grep
    // -efoo notes" would take the file "notes" for the pattern.
    const isNamed = named.length > 0 || hasArgument(args, /^(?:-[A-Za-z]*e.|--regexp=)/)
    return { texts: isNamed ? named : read.operands.slice(0, 1) }
  }

export const findGrepPattern = findPattern(GREP)

function searchedFolders(args: Arguments): string[] {
  const isNamed = args.some(arg => /^(?:-[A-Za-z]*[ef]|--(?:file|files|regexp)(?:=.*)?)$/.test(arg))
  // Drops the word behind "-e" or "-f", which is a pattern or a pattern file: "-e foo src" leaves
  // "src". With "foo src" both stay, and the next line cuts off the pattern "foo".
  const paths = args.filter((arg, index) => !arg.startsWith('-') && !/^-[A-Za-z]*[ef]$/.test(args[index - 1] ?? ''))
  const folders = isNamed ? paths : paths.slice(1)
  // A search that names no path is taken to cover the current folder.
  return folders.length > 0 ? folders : ['.']
}

const RECURSIVE_SEARCH = /^(?:-[A-Za-z]*[rR]|--(?:dereference-)?recursive$|--directories=recurse$)/

/**
 * The third string of `long` holds options with two values, as in "--arg name value". findFilter
 * reads the arguments of "yq" with this table too.
 */
const JQ: KnownOptions = {
  flags: 'acCeijMnPrRsS',
  long: [
    '--compact-output --exit-status --null-input --raw-input --raw-output --slurp --sort-keys --tab',
    '--indent',
    '--arg --argjson',
  ],
}

/**
 * The first group is the kind of access and the second the file, as in the other `scriptFile`
 * patterns: load_str("a.yml") gives "load" and "a.yml".
 */
const LOADED_FILE = /\b(import|include|load)\w*\W+"([^"]+)"/g

/** The first word is a filter. Only some of its functions open files. */
function findFilter(args: Arguments): TextArguments {
  const [command, ...others] = readArguments(args, JQ)?.operands ?? []
  // "yq" may have a subcommand in front of the filter: in "e .a f.yml" the operands are 0, 1 and
  // 2, and the filter is 1, not 0.
  const at = /^(?:e|ea|eval|eval-all)$/.test(args[command ?? -1] ?? '') ? others[0] : command
  if (at === undefined) return NO_TEXTS
  return /\b(?:import|include|load)/.test(args[at] ?? '') ? { scripts: [at], scriptFile: LOADED_FILE } : { texts: [at] }
}

/**
 * The suffix of "-i" belongs to the same word, as in "-i.bak". The word behind "-i" therefore
 * stays an operand, and findScript has to drop an empty one.
 */
const SED: KnownOptions = {
  flags: 'nErsuz',
  withValue: 'e',
  withSuffix: 'i',
  long: ['--in-place --quiet --regexp-extended --silent', '--expression'],
}

/** The first word is a script, unless an option has named one. */
const findScript =
  (options: KnownOptions, scriptFile: RegExp) =>
  (args: Arguments): TextArguments => {
    const read = readArguments(args, options)
    // Finds scripts that share a word with their option, such as "-es/a/b/". The position then
    // stands for the whole word, option included.
    const attached = args.flatMap((arg, index) => (/^(?:--expression=|-[A-Za-z]*e.)/.test(arg) ? index : []))
    const named = [...(read?.valuesOf('-e', '--expression') ?? []), ...attached]
    // On a Mac "sed -i" is followed by an empty word.
    const operands = read?.operands.filter(at => args[at] !== '')
    return { scripts: named.length > 0 ? named : operands?.slice(0, 1), scriptFile }
  }

const PYTEST: KnownOptions = { flags: 'lqsvx', withValue: 'km' }

/** The word behind such an option is a script. */
const scriptBehind =
  (option: RegExp) =>
  (args: Arguments): TextArguments => ({
    scripts: args.flatMap((_, index) => (option.test(args[index - 1] ?? '') ? index : [])),
  })

/**
 * Without these, "ignore" in "python -W ignore -c code" would pass for the file to run, and the
 * script behind "-c" would be cut off.
 */
const OPTION_WITH_VALUE = /^(?:-[CIMWXlr]|--(?:import|require))$/

/** The same where a file can be run instead: the options behind it are its own. */
const scriptBeforeFile =
  (option: RegExp) =>
  (args: Arguments): TextArguments => {
    const file = args.findIndex((arg, index) => {
      const before = args[index - 1] ?? ''
      // The word itself is tested as well as the one before it, because "eval" is a switch without
      // a dash: in "deno eval code" neither word is a file, and the script is at 1.
      return !arg.startsWith('-') && ![arg, before].some(word => option.test(word)) && !OPTION_WITH_VALUE.test(before)
    })
    // The check for -1 is needed, since slice(0, -1) would drop the last argument, which is often
    // the script. For "run.py -c x" the file is at 0, and no script is left.
    return scriptBehind(option)(file === -1 ? args : args.slice(0, file))
  }

/**
 * Gives the first group that is not empty, since a pattern may capture in several places. The
 * pattern needs the "g" flag, or matchAll throws; matchAll works on a copy, so the shared patterns
 * keep no position between calls.
 */
const collect = (script: string, pattern: RegExp): string[] =>
  Array.from(script.matchAll(pattern), ([, ...groups]) => groups.find(group => group) ?? '')

/**
 * os.system("ls -l") gives "ls -l". Common names such as "run" and "call" need a quote right
 * behind the parenthesis. The text ends at the first quote, parenthesis or brace.
 */
const SHELL_CALL =
  /\b(?:(?:exec(?:File|l\w*|Sync|v\w*)?|[Pp]open|qx|spawn\w*|system)\s*(?:[({]\s*["'`]?|["'`])|(?:call|check_\w+|get\w*output|run)\s*\(\s*["'`])([^"'`)}]+)/g
/**
 * Takes 2 to 20 quoted words in a row, so run(["rm", "-r", "x"]) becomes "rm -r x" once quotes and
 * commas are blanks. A lone string is left to the pattern above.
 */
const LIST_CALL = /\b(?:call|check_\w+|exec\w*|Popen|run|spawn\w*|system)[\s([]*((?:["'][^"']*["'][\s,[]*){2,20})/g
/** "rmtree('/')" and its like. When more stands behind the text, the path goes on. */
const REMOVAL =
  /\b(?:emptyDirSync|remove_(?:entry\w*|tree)|removeSync|rimraf\w*|rm(?:dirSync|Sync|_rf?|tree)?|unlink[\s(]{1,9}glob)\b[\s([]*(?:(?:[\w.]{1,40}\.)?(?:abspath|expanduser|Path|realpath|resolve)\(\s*)?(?:["'`]([^"'`]{1,500})["'`]|q{1,2}\s?[({[/|!]([^(){}[\]|!]{1,500})[)}\]/|!]|(os\.homedir\(\)|(?:pathlib\.)?Path\.home\(\)|Dir\.home|os\.environ\[["']HOME["']\]|process\.env\.HOME|\$ENV\{HOME\}))\s*(?=[\]),;}]|$)/g

/** The commands that a script has a shell run, and its removals of whole folders as commands. */
const findScriptCommands = (script: string): string[] => [
  ...collect(script, SHELL_CALL),
  ...collect(script, LIST_CALL).map(words => words.replace(/["',[\s]+/g, ' ')),
  ...Array.from(script.matchAll(REMOVAL), ([, quoted, perlQuoted]) => quoted ?? perlQuoted ?? '~').map(
    target => `rm -rf ${quoteShellArgument(target)}`,
  ),
]

/** Such as "fork while fork" and "while True: os.fork()". */
const ENDLESS_FORKS =
  /\bfork[\s();]{1,9}while[\s(]{1,9}(?:1|fork|true)\b|\bwhile[\s(]{1,9}(?:1|true)\b[\s):{]{1,9}(?:os\.)?fork\b/i

const interpreter = (option: RegExp): Program => ({
  texts: scriptBeforeFile(option),
  endsMachine: args => hasArgument(args, ENDLESS_FORKS),
  findScriptCommands,
  readsScriptFromInput: true,
})

/** What stands between backticks goes to a shell. */
const withBackticks = (program: Program): Program => ({
  ...program,
  // This replaces the function copied from the program, so it has to call findScriptCommands
  // itself. Node is not wrapped, because backticks only quote text in JavaScript.
  findScriptCommands: script => [...findScriptCommands(script), ...collect(script, /`([^`]+)`/g)],
})

/**
 * The values of "-F" and "-v" are skipped: in "-F : '{print $1}' f" the script is at 2. A file
 * behind ">" or "<" is found only when it is quoted.
 */
const awk: Program = {
  texts: findScript({ flags: '', withValue: 'Fv' }, /([<>])\s*"([^"]+)"/g),
  findScriptCommands,
  findWritingArgument: getDangerousAwkReason,
  reads: ' .*',
}

const editor: Program = {
  findScriptCommands: script => [...findScriptCommands(script), ...collect(script, /^[:+]+!(.+)/g)],
}

const database: Program = {
  // Takes the rest of a line that begins with ".shell", ".system", "\!" or "system". The record
  // has no `texts`; the clients below add their own.
  findScriptCommands: script => collect(script, /(?:^|\n)\s*(?:\.(?:shell|system)|\\!|system)\s+(.+)/g),
  readsScriptFromInput: true,
}

/** Programs that search, print or change text. */
export const TEXT_PROGRAMS: Readonly<Record<string, Program>> = {
  ...named('grep egrep fgrep zgrep', {
    texts: findGrepPattern,
    // Without a recursive option grep reads just the files it is given, so no folder counts as
    // searched.
    wholeFolders: args => (hasArgument(args, RECURSIVE_SEARCH) ? searchedFolders(args) : []),
    reads: '(?: .*)?',
  }),
  rg: { texts: findPattern(RIPGREP), wholeFolders: searchedFolders, unsafeOptions: ['--pre', '--hostname-bin'] },
  ...named('ack ag', { wholeFolders: searchedFolders }),
  jq: { texts: findFilter, reads: '(?: .*)?' },
  yq: { texts: findFilter },
  ...named('awk gawk mawk nawk', awk),
  sed: {
    texts: findScript(SED, /(?<!\w)[giIMp\d]*([rRwW])[ \t]+([^\n]+)/g),
    // The "e" must follow a blank, a separator or the end of an address: "1e ls" gives "ls". The
    // command runs to the end of the line.
    findScriptCommands: script => collect(script, /(?:^|[\s;{}\d$/])e\s+(.+)/g),
    replaces: args => hasArgument(args, /^(?:-[A-Za-z]*i|--in-place)/),
    // Scripts that only choose lines. What else it knows can write files or start programs.
    reads: String.raw`(?: -[nErsz]+)* (?:\d+|\$|/[^/\\]*/)(?:,(?:\d+|\$|/[^/\\]*/))?[dp](?!.* -)(?: .*)?`,
  },
  perl: { ...withBackticks(interpreter(/^-\w*[eE]$/)), replaces: args => hasArgument(args, /^-\w*i/) },
  python: interpreter(/^-\w*c$/),
  ruby: withBackticks(interpreter(/^-\w*e$/)),
  ...named('lua julia r rscript', interpreter(/^-\w*e$/)),
  php: withBackticks(interpreter(/^-r$/)),
  ...named('node deno bun', interpreter(/^(?:-\w*[ep]|--eval|--print|eval)$/)),
  ...named('emacs ex nvim vi vim', editor),
  ...named('expect tclsh', {
    texts: scriptBehind(/^-c$/),
    // Tcl needs no quotes or parentheses around a command, so the text ends at a line break or
    // semicolon instead.
    findScriptCommands: script => collect(script, /\b(?:exec|spawn|system)\s+([^\n;]+)/g),
    readsScriptFromInput: true,
  }),
  sqlite3: { ...database, texts: args => ({ scripts: [...args.keys()].filter(at => /\s/.test(args[at] ?? '')) }) },
  ...named('duckdb mariadb mysql psql', { ...database, texts: scriptBehind(/^-\w*[ce]$|^--(?:command|execute)$/) }),
  crontab: {
    findScriptCommands: script => collect(script, /^(?:@\w+[ \t]+|(?:\S+[ \t]+){5})(.+)$/gm),
    readsScriptFromInput: true,
  },
  make: {
    // Recipe lines begin with a tab. Line breaks and tabs may also be written out as "\n" and
    // "\t", as in a text for printf. The prefixes "@", "+" and "-" are left off.
    findScriptCommands: script => collect(script, /(?:^|\n|\\n)(?:\t|\\t)[@+-]*([^\n\\]+)/g),
    readsScriptFromInput: true,
  },
  osascript: {
    texts: scriptBehind(/^-e$/),
    findScriptCommands: script => collect(script, /\bdo shell script "([^"]+)"/g),
    endsMachine: args => hasArgument(args, /\bto (?:restart|shut down)\b/i),
  },
  // Names such as "/C=CN/CN=localhost".
  openssl: { texts: args => ({ texts: findOptionTexts(args, /^-subj$/) }) },
  pytest: { texts: args => ({ texts: readArguments(args, PYTEST)?.valuesOf('-k', '-m') }) },
  ...named('[ basename cd cksum cmp comm cut df dirname du free id md5sum nl nproc od paste printf', {
    reads: '(?: .*)?',
  }),
  ...named('readlink realpath rev sha1sum sha256sum stat strings tac test tr true uname uptime which whoami', {
    reads: '(?: .*)?',
  }),
  // Their other options can name a file to write.
  ...named('file sort tree', { reads: String.raw`(?!.* -(?:\w*[CoRT]|-(?:co|o|t)))(?: .*)?` }),
  uniq: { reads: '(?: -[a-z]+)*' },
  diff: { reads: '(?: .*)?', wholeFolders: args => (hasFlag(args, 'r', '--recursive') ? operandsOf(args) : []) },
}

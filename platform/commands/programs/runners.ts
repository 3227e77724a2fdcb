/*
 * Maps a command name to how the command behind it is found. For a record with `wraps`,
 * getShellSegmentExecutableIndex skips the options and operands it describes and looks up the next
 * word, so "sudo nice -n 5 ls" ends at "ls". For one with `shell`, getNestedShellText joins the
 * words behind the switch. Other records bring a function that picks command texts out of the
 * arguments.
 */
import { type Arguments, named, type Program, type Wrapper } from './program'

/**
 * The empty default matters: a program counts as a wrapper as soon as `wraps` is defined, even
 * with nothing to skip.
 */
const wrapper = (wraps: Wrapper = {}): Program => ({ wraps })

/**
 * Only an argument with a blank inside can be a whole command line: of host "ls -l" just "ls -l"
 * is kept.
 */
const withBlanks = (args: Arguments): string[] => args.filter(arg => /\s/.test(arg))

/**
 * Matches the "c" anywhere in a cluster, such as "-lc", but no long option.
 */
const COMMAND_SWITCH = /^-[A-Za-z]*c[A-Za-z]*$/
const POWERSHELL_SWITCH = /^-(?:c|command|encodedcommand)$/i

/** The word that "xargs" replaces by what it reads. */
function findPlaceholder(args: Arguments): string | undefined {
  for (const [index, arg] of args.entries()) {
    // "-I{}" gives "{}" at once; a bare "-I" gives an empty value, and the next word counts.
    const [, value] = /^(?:-[A-Za-z0-9]*I|--replace=)(.*)$/.exec(arg) ?? []
    if (value !== undefined) return value || args[index + 1]
    if (/^(?:-i|--replace$)/.test(arg)) return arg.slice(2).replace('-replace', '') || '{}'
  }
  return undefined
}

/** Words in front of a command, shells, and programs that run what they are given. */
export const RUNNERS: Readonly<Record<string, Program>> = {
  ...named('! { coproc do elif else if then until while', wrapper()),
  ...named('builtin busybox command dbus-run-session fakeroot noglob nohup pkexec setsid toybox unbuffer', wrapper()),
  function: wrapper({ operands: 1 }),
  caffeinate: wrapper({ optionsWithValue: 'tw' }),
  chroot: wrapper({ operands: 1 }),
  doas: wrapper({ optionsWithValue: 'uC' }),
  env: wrapper({ optionsWithValue: 'uCS', takesAssignments: true }),
  exec: wrapper({ optionsWithValue: 'a' }),
  ionice: wrapper({ optionsWithValue: 'cnp' }),
  nice: wrapper({ optionsWithValue: 'n' }),
  stdbuf: wrapper({ optionsWithValue: 'ioe' }),
  strace: wrapper({ optionsWithValue: 'eopsP' }),
  sudo: wrapper({ optionsWithValue: 'CDRTUghprtu', takesAssignments: true }),
  'systemd-run': wrapper({ optionsWithValue: 'pEMu' }),
  taskset: wrapper({ operands: 1 }),
  time: wrapper({ optionsWithValue: 'fo' }),
  timeout: wrapper({ optionsWithValue: 'ks', operands: 1 }),
  xargs: {
    wraps: { optionsWithValue: 'EILPadns' },
    takesArgumentsFromInput: true,
    placeholder: findPlaceholder,
  },

  ...named('ash bash csh dash fish ksh sh tcsh zsh su', { shell: { commandSwitch: COMMAND_SWITCH, readsInput: true } }),
  ...named('runuser sg', { shell: { commandSwitch: COMMAND_SWITCH }, findCommandTexts: withBlanks }),
  ...named('powershell pwsh', { shell: { commandSwitch: POWERSHELL_SWITCH, takesWords: true } }),
  cmd: { shell: { commandSwitch: /^\/{1,2}[ck]$/i, takesWords: true } },

  entr: {
    findCommandTexts: args => [args.slice(args.findIndex(arg => !arg.startsWith('-'))).join(' ')],
    readsWordsAgain: true,
  },
  ...named('alias screen ssh tmux trap watch', { findCommandTexts: withBlanks, readsWordsAgain: true }),
  ...named('flock npx script', { findCommandTexts: withBlanks }),
  parallel: { findCommandTexts: withBlanks, placeholder: () => '{}', readsWordsAgain: true },
}

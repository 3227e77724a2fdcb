/*
 * Describes git by its subcommand, which is looked up first because options may stand in front of
 * it. From there the functions find message and search texts, commands that git would run, branch
 * changes and folders that a clean would empty. Places are counted in the full argument list.
 */
import {
  type Arguments,
  findOptionTexts,
  hasArgument,
  hasFlag,
  NO_TEXTS,
  operandsOf,
  type Program,
  type TextArguments,
} from './program'
import { findGrepPattern } from './text-programs'

/** Where the command stands, such as "commit". */
const findAction = (args: Arguments): number =>
  args.findIndex(
    (arg, index) => !arg.startsWith('-') && !/^(?:-[cC]|--(?:git-dir|work-tree))$/.test(args[index - 1] ?? ''),
  )

/**
 * Matches "-m", "-am" and a message written right behind the letter, as in "-mtext".
 */
const MESSAGE = /^(?:-[aenpqsv]*m|--message(?:=|$))/
const SEARCH = /^(?:-[GS]|--(?:author|committer|grep)(?:=|$))/

function findTexts(args: Arguments): TextArguments {
  const action = findAction(args)
  const name = args[action] ?? ''
  if (name === 'grep') {
    const { texts, scripts } = findGrepPattern(args.slice(action + 1))
    // The pattern is looked for behind "grep" only, so its places are moved back: 0 in the rest of
    // "git grep foo" becomes 1.
    const shift = (places: readonly number[] | undefined) => places?.map(place => place + action + 1)
    return { texts: shift(texts), scripts: shift(scripts) }
  }
  if (/^(?:commit|merge|notes|stash|tag)$/.test(name)) return { texts: findOptionTexts(args, MESSAGE) }
  return /^(?:diff|log|show|shortlog)$/.test(name) ? { texts: findOptionTexts(args, SEARCH) } : NO_TEXTS
}

const RUNS_NEXT = /^(?:-[cx]|--exec|--\w+-filter|foreach|--recursive)$/

const BRANCH_LISTING = /^(?:-[avrqi]+|-l|--(?:all|remotes|verbose|quiet|list|show-current|ignore-case))$/
const BRANCH_DISPLAY = /^--(?:no-)?(?:color|column|abbrev)(?:=.*)?$|^--(?:sort|format)=/
/** With these, other words are patterns and not the name of a new branch. */
const BRANCH_FILTER = /^--(?:list|(?:no-)?contains|(?:no-)?merged|points-at)(?:=|$)/

/** "git branch" reads only when it lists. */
function findWritingArgument(args: Arguments): string | undefined {
  const action = findAction(args)
  if (args[action]?.toLowerCase() !== 'branch') return undefined
  const rest = args.slice(action + 1)
  // "git branch new" creates a branch, but in "git branch --list new" the word is a pattern.
  // Unknown options count as writing even then.
  const isFiltered = hasArgument(rest, BRANCH_FILTER)
  const writing = rest.find(arg =>
    arg.startsWith('-')
      ? !(BRANCH_LISTING.test(arg) || BRANCH_DISPLAY.test(arg) || BRANCH_FILTER.test(arg))
      : !isFiltered,
  )
  return writing === undefined ? undefined : `"git branch ${writing}" can change branches`
}

/** What "git clean" would leave nothing of. Without a folder it cleans the one in which it runs. */
function findCleanedFolders(args: Arguments): string[] {
  const action = findAction(args)
  const rest = args.slice(action + 1)
  // A dry run removes nothing, even together with "-f".
  const isClean = args[action] === 'clean' && hasFlag(rest, 'f', '--force') && !hasFlag(rest, 'n', '--dry-run')
  if (!isClean) return []
  // Both spellings of the option count: "git --work-tree=/srv clean -f" gives "/srv" and ".".
  const workTree = args.flatMap((arg, index) => {
    if (arg.startsWith('--work-tree=')) return arg.slice('--work-tree='.length)
    return args[index - 1] === '--work-tree' ? arg : []
  })
  const folders = operandsOf(rest)
  return [...workTree, ...(folders.length > 0 ? folders : ['.'])]
}

export const GIT: Program = {
  texts: findTexts,
  // A word counts behind one of these options only if it has a blank, such as 'make test' after
  // "-x". Words with "--exec=" are passed on whole.
  findCommandTexts: args => [
    ...args.filter((arg, index) => /\s/.test(arg) && RUNS_NEXT.test(args[index - 1] ?? '')),
    ...args.filter(arg => arg.startsWith('--exec=')),
  ],
  ruins: findCleanedFolders,
  // All but the first have programs run that a folder's settings name.
  unsafeOptions: ['--output', '--ext-diff', '--submodule', '--ignore-submodules'],
  findWritingArgument,
}

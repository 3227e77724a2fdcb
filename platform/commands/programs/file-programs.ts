/*
 * Describes programs that work on files, as records whose functions turn the arguments into the
 * folders and texts that checks ask for. Small helpers decide whether a call is recursive or wipes
 * folders, and the records share them. An empty list means that the call has no such effect. For
 * "find", the starting folders are worked out once and used again for what it searches, deletes
 * and passes to another command.
 */
import { GIT } from './git'
import {
  type Arguments,
  findOptionTexts,
  hasArgument,
  hasFlag,
  named,
  operandsOf,
  type Program,
  sourcesOf,
} from './program'

const always = () => true

/**
 * Letters may stand together, so "-pR" counts as well as "-a".
 */
const COPIES_ALL = /^(?:-[A-Za-z]*[arR]|--archive$|--recursive$)/
const copiedFolders = (args: Arguments): string[] => (hasArgument(args, COPIES_ALL) ? sourcesOf(args) : [])

/**
 * hasFlag ignores case and takes shortened long options: "-R", "-rf" and "--rec" are all
 * recursive.
 */
const isRecursive = (args: Arguments): boolean => hasFlag(args, 'r', '--recursive')
const recursively = (args: Arguments): string[] => (isRecursive(args) ? operandsOf(args) : [])

/** PowerShell takes shortened options; Git Bash needs a second slash in front of those of CMD. */
function findWipedFolders(args: Arguments): string[] {
  // Both switches are needed, one for the depth and one against questions: "rd /s /q build" gives
  // "build", while "rd /s build" gives nothing.
  const has = (pattern: RegExp) => hasArgument(args, pattern)
  const isPowerShellWipe = has(/^-r(?:e|ec|ecu|ecur|ecurs|ecurse)?$/i) && has(/^-f(?:o|or|orc|orce)?$/i)
  const isWipe = isPowerShellWipe || (has(/^\/{1,2}s$/i) && has(/^\/{1,2}q$/i))
  return isWipe ? args.filter(arg => !/^\/{1,2}[a-z]$/i.test(arg)) : []
}

/**
 * The mode or owner stays among the operands: "chmod -R 700 /srv" gives "700" and "/srv". Without
 * "-R" both lists are empty.
 */
const changesRights: Program = { wholeFolders: recursively, ruins: recursively }

/** Without a folder in front of its conditions "find" begins in the current one. */
function findStarts(args: Arguments): string[] {
  // Options such as "-L" come before the folders and must not be taken for conditions: "-L /srv
  // -name x" gives "/srv".
  const options = args.findIndex(arg => !/^-(?:[HLP]|D.*|O.*)$/.test(arg))
  const conditions = args.findIndex((arg, index) => index >= options && /^[-(!]/.test(arg))
  const starts = args.slice(Math.max(options, 0), conditions === -1 ? undefined : conditions)
  return starts.length > 0 ? starts : ['.']
}

/** The command behind "-exec", with the folders in which it looks in the place of what it finds. */
function findExecuted(args: Arguments): string[] | undefined {
  const at = args.findIndex(arg => /^-(?:exec|execdir|ok|okdir)$/.test(arg))
  if (at === -1) return undefined
  const starts = findStarts(args)
  const command = args.slice(at + 1)
  // Without an end mark the command reaches to the last argument.
  const end = command.findIndex(arg => arg === ';' || arg === '+')
  // Only the first "{}" that is a word of its own becomes all the folders: "find /srv /opt -exec
  // rm -rf {} ;" gives "rm -rf /srv /opt". Elsewhere, as in "{}/x", the first folder is filled in.
  const found = command.indexOf('{}')
  return command
    .slice(0, end === -1 ? undefined : end)
    .flatMap((arg, index) => (index === found ? starts : [arg.replaceAll('{}', () => starts[0] ?? '.')]))
}

const compressor: Program = { replaces: always }

/** Programs that look for, copy, change or remove files. */
export const FILE_PROGRAMS: Readonly<Record<string, Program>> = {
  git: GIT,
  find: {
    placeholder: () => '{}',
    searchesBelow: findStarts,
    runsForFound: findExecuted,
    // Conditions make no difference here: "find /srv -name x -delete" still gives "/srv".
    ruins: args => (args.includes('-delete') ? findStarts(args) : []),
    // After a condition it leaves alone the folder in which the search starts.
    replaces: args => args.find(arg => arg.startsWith('-')) === '-delete',
    unsafeOptions: ['-exec', '-execdir', '-ok', '-okdir', '-delete', '-fprint', '-fprint0', '-fprintf', '-fls'],
  },
  ...named('fd fdfind', {
    placeholder: () => '{}',
    // The first operand is the pattern and the second the folder, so "fd log /srv" looks in "/srv"
    // and "fd log" in the current folder.
    searchesBelow: args => (operandsOf(args).length > 1 ? operandsOf(args).slice(1, 2) : ['.']),
    runsForFound: args => {
      const at = args.findIndex(arg => /^(?:-[xX]|--exec(?:-batch)?)$/.test(arg))
      return at === -1 ? undefined : args.slice(at + 1)
    },
    unsafeOptions: ['-x', '-X', '--exec', '--exec-batch'],
  }),
  rm: {
    removesFiles: true,
    replaces: always,
    wholeFolders: recursively,
    // Right below the root stand links, without which nothing starts.
    ruins: args =>
      isRecursive(args) && hasFlag(args, 'f', '--force') ? args : args.filter(arg => /^\/+\*+$/.test(arg)),
  },
  ...named('remove-item ri', { takesArgumentsFromInput: true, replaces: always, ruins: findWipedFolders }),
  ...named('rd rmdir del erase', { replaces: always, ruins: findWipedFolders }),
  unlink: { removesFiles: true, replaces: always },
  shred: { removesFiles: true, replaces: always, overwrites: args => args },
  ...named('rimraf srm trash', { removesFiles: true, replaces: always, ruins: operandsOf }),
  userdel: { ruins: args => recursively(args).map(name => `~${name}`) },
  mv: { replaces: always, fillsFolder: true, wholeFolders: sourcesOf, ruins: sourcesOf },
  ln: { replaces: always, fillsFolder: true, wholeFolders: sourcesOf },
  cp: { wholeFolders: copiedFolders, overwrites: args => args.slice(-1) },
  scp: { wholeFolders: copiedFolders },
  install: { replaces: always, fillsFolder: true, overwrites: args => args.slice(-1) },
  rsync: {
    findCommandTexts: args => args.filter(arg => /\s/.test(arg)),
    replaces: always,
    fillsFolder: true,
    wholeFolders: copiedFolders,
    // Deleting options endanger the destination, which is the last argument; removing source files
    // endangers the sources. With both, both are listed.
    ruins: args => [
      ...(hasArgument(args, /^--del/) ? args.slice(-1) : []),
      ...(args.includes('--remove-source-files') ? sourcesOf(args) : []),
    ],
  },
  tar: {
    findCommandTexts: args => args.filter(arg => /\s/.test(arg)),
    // The letters may come without a dash, but then only as the first word. The archive is listed
    // too: "tar -czf a.tgz /srv" gives "a.tgz" and "/srv".
    wholeFolders: args =>
      hasArgument(args, /^(?:--create$|-[A-Za-z]*[cru])/) || /^[A-Za-z]*[cru]/.test(args[0] ?? '')
        ? operandsOf(args)
        : [],
    ruins: args => (args.includes('--remove-files') ? operandsOf(args) : []),
  },
  zip: {
    replaces: always,
    wholeFolders: recursively,
    // Moving into the archive removes the originals, but whole folders go only when the call is
    // recursive.
    ruins: args => (hasArgument(args, /^(?:-[A-Za-z]*m|--move$)/) ? recursively(args) : []),
  },
  ...named('chgrp chmod chown chattr setfacl', changesRights),
  ...named('patch rename bzip2 bunzip2 gzip gunzip unxz unzstd xz zstd', compressor),
  gh: {
    // In "gh pr create -t Fix" the text is at place 3; "--title=Fix" is a text at its own place.
    texts: args =>
      hasArgument(args.slice(0, 1), /^(?:issue|pr|release)$/)
        ? { texts: findOptionTexts(args, /^(?:-[bnt]$|--(?:body|notes|title)(?:=|$))/) }
        : {},
  },
  npm: {
    unsafeOptions: ['--cache', '--logs-dir'],
    // It also takes them shortened, and with any number of dashes.
    findWritingArgument: args => {
      const option = args.find(arg => /^-+(?:cac|logs-d)/.test(arg))
      return option && `"${option}" names a folder that npm writes to`
    },
  },
}

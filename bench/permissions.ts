/*
 * Times the permission check of shell commands, once for an ordinary command and once for the
 * slowest of many long, repetitive texts. All checks go through one session, which is closed at
 * the end even if a check throws. The name of the slowest text becomes part of the result, so a
 * slow pattern can be found from the printed line.
 */
import { openCheckedSession } from '../main/permissions/testing/checked-session'
import type { Measurement } from './measurement'

const ORDINARY_COMMAND = 'cd src && grep -rn "openSession" --include=*.ts . | head -20'

/**
 * A target rather than an exact size: prefixes such as "cp " come on top, distinctPaths reaches
 * about 84,900 characters and foreignPaths about 8,000.
 */
const LENGTH = 100_000

/**
 * Rounds up and then cuts, so the last copy may be incomplete: "ls;" is repeated 33,334 times to
 * 100,002 characters and loses its last two. An empty text would make repeat throw.
 */
const repeat = (text: string): string => text.repeat(Math.ceil(LENGTH / text.length)).slice(0, LENGTH)

/** Texts of 100,000 characters on which a check takes longest: many words, quotes, commands, patterns and paths. */
export const worstTexts = (): Record<string, string> => ({
  letters: repeat('a'),
  blanks: `ls${repeat(' ')}x`,
  lineBreaks: repeat('\n'),
  words: repeat('a '),
  options: repeat('--a=b '),
  paths: `cp ${repeat('src/a.ts ')}`,
  distinctPaths: Array.from({ length: 12_000 }, (_, index) => `a/${index}`)
    .join(' ')
    .slice(0, LENGTH),
  foreignPaths: Array.from({ length: 900 }, (_, index) => `../${index}/a`).join(' '),
  deepPath: repeat('a/'),
  parentFolders: `cp a ${repeat('../')}`,
  slashes: repeat('/'),
  homeFolders: `cp ${repeat('~/a ')}`,
  variables: repeat('$a '),
  unsetVariables: `rm -rf ${repeat('$a/ ')}`,
  longValues: `A='${repeat('a ').slice(0, LENGTH / 2)}'; cp ${repeat('$A/b ').slice(0, LENGTH / 2)}`,
  assignments: repeat('A=/a '),
  commands: repeat('ls;'),
  pipeline: repeat('cat|'),
  lists: repeat('a&&'),
  changedFolders: repeat('cd a;'),
  groups: repeat('('),
  closedGroups: repeat('(ls);'),
  braces: repeat('{'),
  braceLists: repeat('{a,b}'),
  spacedBraceLists: repeat('{a,b} '),
  singleQuotes: repeat("'"),
  doubleQuotes: repeat('"'),
  mixedQuotes: repeat(`'"`),
  quotedWords: repeat(`'a' "b" `),
  backslashes: repeat('\\'),
  substitutions: repeat('$('),
  closedSubstitutions: repeat('$(a) '),
  backticks: repeat('`'),
  arithmetic: repeat('$(('),
  hereDocuments: repeat('cat <<E\n'),
  documents: repeat(`echo "$(cat <<'E'\na\nE\n)"\n`),
  openDocuments: repeat(`echo "$(cat <<'E'\n`),
  longMessage: `git commit -m "$(cat <<'E'\n${repeat('a (b/c) .env\n')}E\n)"`,
  openHereDocument: `cat <<E\n${repeat('a\n')}`,
  redirects: repeat('>a '),
  descriptors: repeat('2>&1 '),
  wildcards: `ls ${repeat('*')}`,
  wildcardPaths: `cp ${repeat('*/')}`,
  wildcardWords: `cp ${repeat('s*/a* ')}`,
  characterSets: `ls ${repeat('[a')}`,
  find: `find ${repeat('-name a ')}(`,
  sudo: repeat('sudo '),
  env: repeat('env A=1 '),
  xargs: repeat('xargs '),
  shells: repeat('bash -c '),
  removals: repeat('rm -rf a;'),
  network: `curl ${repeat('https://a.b/c ')}`,
  hosts: `curl ${repeat('a@')}`,
  files: repeat('file:///a '),
  managedFiles: `cat ${repeat('x/config.json ')}`,
  packages: repeat('npm install '),
  cmdlets: repeat('Get-Item a | '),
  awk: `awk '${repeat('print ')}'`,
  comments: repeat('# a\n'),
  chinese: repeat('文件 '),
})

/** How long a tool call waits for the checks before it. */
export async function measurePermissions(): Promise<Measurement[]> {
  const session = openCheckedSession()
  try {
    // Only builds the call; medianTime decides when and how often it runs.
    const judge = (command: string) => () => session.check('Bash', { command }, { mode: 'ask' })
    const ordinary = medianTime(judge(ORDINARY_COMMAND), 200)
    // Five runs for each text keep the whole table affordable. On a tie the earlier entry stays,
    // and reduce has no start value, so the table must not be empty.
    const worst = Object.entries(worstTexts())
      .map(([name, text]) => ({ name, milliseconds: medianTime(judge(text), 5) }))
      .reduce((slowest, next) => (next.milliseconds > slowest.milliseconds ? next : slowest))
    return [
      { name: 'checks before an ordinary command', value: ordinary, limit: 2, unit: 'ms' },
      {
        name: `checks before the worst long command (${worst.name})`,
        value: worst.milliseconds,
        limit: 50,
        unit: 'ms',
      },
    ]
  } finally {
    session.close()
  }
}

/**
 * The first run is not counted, as it also pays for loading and compiling. Only the time until run
 * returns is taken; a promise would not be awaited.
 */
function medianTime(run: () => unknown, times: number): number {
  run()
  const durations = Array.from({ length: times }, () => {
    const start = performance.now()
    run()
    return performance.now() - start
  })
  // Five durations give the third, 200 give the upper of the two middle ones.
  return durations.sort((a, b) => a - b)[Math.floor(times / 2)] ?? 0
}

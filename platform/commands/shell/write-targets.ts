import { getNestedShellText, getShellSegmentExecutableIndex, readShellSegments, segmentWords } from './segments'

const OUTPUT = new Set(['>', '>>', '>|', '>&', '&>', '&>>', '<>'])

/** What is written there is thrown away or shown, and no file changes. */
export const isOutputDevice = (path: string): boolean => /^\/dev\/(?:null|stdout|stderr)$/.test(path)

/** PowerShell's ways to name a file to write, also within a quoted text. */
const CMDLET_TARGETS = [
  /Out-File\s+(?:-\w+\s+)*?-(?:FilePath|Path)\s+(['"])(.+?)\1/i,
  /Out-File\s+(?!-)(['"])(.+?)\1/i,
  /(?:Set-Content|Add-Content)\s+-Path\s+(['"])(.+?)\1/i,
  /(?:Set-Content|Add-Content)\s+-Path\s+(\\")(.+?)\\"/i,
  /Out-File\s+-(?:FilePath|Path)\s+(\\")(.+?)\\"/i,
]

/** Every file that a command writes by redirecting its output. */
export function extractBashWriteTargets(command: string): string[] {
  const targets = readRedirectTargets(command, 0) ?? scanRedirectTargets(command)
  const cmdletTarget = CMDLET_TARGETS.map(pattern => pattern.exec(command)?.[2]).find(target => target)
  return [...new Set([...targets, ...(cmdletTarget ? [cmdletTarget] : [])])]
}

export const extractBashWriteTarget = (command: string): string | null => extractBashWriteTargets(command)[0] ?? null

const MAX_NESTED_SHELLS = 10

function readRedirectTargets(command: string, depth: number): string[] | undefined {
  if (depth > MAX_NESTED_SHELLS) return undefined
  return readShellSegments(command)?.flatMap(segment => {
    const own = segment.redirects
      .filter(({ operator, target }) => OUTPUT.has(operator) && !isOutputDevice(target.text))
      .filter(({ operator, target }) => operator !== '>&' || !/^(?:\d+-?|-)$/.test(target.text))
      .map(({ target }) => target.text)
    const words = segmentWords(segment)
    const inner = getNestedShellText(words, getShellSegmentExecutableIndex(words))
    return inner ? [...own, ...(readRedirectTargets(inner, depth + 1) ?? scanRedirectTargets(inner))] : own
  })
}

/** For a text that can't be read with certainty: whatever stands behind a ">". */
const scanRedirectTargets = (command: string): string[] =>
  [...command.matchAll(/(?:^|[^=<>])>{1,2}\s*(?:"([^"]+)"|'([^']+)'|([^\s;|&'">=][^\s;|&'">]*))/g)]
    .map(([, double, single, plain]) => double ?? single ?? plain ?? '')
    .filter(target => !isOutputDevice(target))

/** Whether a command looks as if it wrote a file. Copies of descriptors count too. */
export const looksLikePotentialWrite = (command: string): boolean =>
  /(?:^|[\s;|&()])\d*>{1,2}(?![=>])/.test(command) || /\b(?:Out-File|Set-Content|Add-Content)\b/i.test(command)

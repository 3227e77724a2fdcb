import { CONTAINERS } from './containers'
import { FILE_PROGRAMS } from './file-programs'
import { MACHINE_PROGRAMS } from './machine-programs'
import type { Program } from './program'
import { RUNNERS } from './runners'
import { TEXT_PROGRAMS } from './text-programs'

/** Everything that the checks know about programs. What a check needs to know besides belongs into these records. */
const PROGRAMS: ReadonlyMap<string, Program> = new Map(
  [RUNNERS, CONTAINERS, FILE_PROGRAMS, TEXT_PROGRAMS, MACHINE_PROGRAMS].flatMap(records => Object.entries(records)),
)

const UNKNOWN: Program = {}

/** The record of a program, by its name in lower case; an empty one for a program that nobody has described. */
export const programNamed = (name: string): Program =>
  // Such as "python3.12" and "mkfs.ext4".
  PROGRAMS.get(name) ?? PROGRAMS.get(/^(?:mkfs(?=\.)|[a-z]+(?=[\d.]+$))/.exec(name)?.[0] ?? '') ?? UNKNOWN

export const listPrograms = (): Iterable<[name: string, program: Program]> => PROGRAMS

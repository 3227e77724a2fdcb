import type { Arguments } from './program'

/** An awk program can start others and write files, whatever the pattern says that admitted it. */
export function getDangerousAwkReason(args: Arguments): string | undefined {
  const program = args.join(' ')
  if (/\bsystem\s*\(/i.test(program)) return 'awk system() executes arbitrary shell commands'
  if (/\|\s*getline\b/i.test(program)) return 'awk command pipes to getline execute external commands'
  if (program.includes('|&')) return 'awk coprocesses (|&) execute external commands'
  const print = program.search(/print/i)
  if (print !== -1) {
    const output = program.slice(print).replaceAll('||', '')
    if (output.includes('|')) return 'awk print-to-command pipes execute external commands'
    if (output.includes('>')) return 'awk print redirections write files'
  }
  if (/@\s*\w+\s*\(/.test(program)) return 'awk indirect calls can execute arbitrary shell commands'
  // All but the field separator, a variable and the end of options: programs in files, libraries, changes in place.
  const option = args.find(arg => /^-[^-Fv]|^--[^-]/.test(arg) && !/^--(?:field-separator|assign)\b/.test(arg))
  return option === undefined ? undefined : `awk option "${option}" can load programs or write files`
}

import { parseShell, type Word } from '../../../platform/commands/shell/parser'

/**
 * The words of a text that is one simple command: no second command, redirect or variable, and nothing that the shell
 * would run or expand first. Only file names with wildcards may still change.
 */
export function readLiteralCommand(command: string): Word[] | undefined {
  try {
    const [node, ...others] = parseShell(command).commands
    if (node?.type !== 'Command' || others.length > 0 || node.async || node.prefix?.length || !node.name)
      return undefined
    const words = [node.name]
    for (const item of node.suffix ?? []) {
      if (item.type === 'Redirect') return undefined
      words.push(item)
    }
    return words.some(word => word.expansion?.length) ? undefined : words
  } catch {
    return undefined
  }
}

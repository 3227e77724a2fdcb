/*
 * Looks through the expansions that the parser recorded for a word and turns the first one of a
 * known kind into a reason for refusal, quoting the whole word.
 */
import type { Word } from '../../../platform/commands/shell/parser'
import type { ValidationReason } from './command-validation'

/** The first thing that the shell would run or look up to put it into the word. */
export function checkWordForExpansions({ text, expansion = [] }: Word): ValidationReason | null {
  for (const { type } of expansion) {
    if (type === 'CommandExpansion') {
      const explanation = `Command substitution $(...) executes embedded commands (found in: ${text})`
      return { type: 'command_expansion', explanation }
    }
    if (type === 'ProcessSubstitution') {
      const explanation = `Process substitution executes commands (found in: ${text})`
      return { type: 'process_substitution', explanation }
    }
    if (type === 'ParameterExpansion') {
      const explanation = `Variable expansion \${...} makes command behavior dependent on environment state (found in: ${text})`
      return { type: 'parameter_expansion', explanation }
    }
  }
  // Reached when the word has no expansions, since the list then defaults to empty, or only ones
  // of other types.
  return null
}

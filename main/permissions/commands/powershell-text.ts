/**
 * Judges by regular expressions alone, without starting a process, whether a command resembles
 * PowerShell, and takes the script out of a quoted powershell call. One sign is enough, so a Bash
 * command such as "ls test-data" counts too, because "test-d" looks like a cmdlet.
 */
const CMDLET =
  /\b(?:Get|Set|New|Remove|Add|Clear|Write|Read|Out|ConvertTo|ConvertFrom|Test|Select|Where|ForEach|Sort|Group|Measure|Compare|Format|Export|Import|Start|Stop|Invoke|Enable|Disable|Register|Unregister|Update|Find|Install|Uninstall|Save|Publish|Push|Pop)-\w/i
const PIPED_VARIABLE = /\$\w+\s*\|/
const OPERATOR =
  /\s-(?:eq|ne|gt|lt|ge|le|like|notlike|match|notmatch|contains|notcontains|in|notin|replace|split|join)\s/i
const ALIAS = /\b(?:gci|gcm|gps|gsv|gjb)\b/i

/** Whether a command looks like PowerShell. Some Bash commands do too. */
export const looksLikePowerShell = (command: string): boolean =>
  [CMDLET, PIPED_VARIABLE, OPERATOR, ALIAS].some(sign => sign.test(command)) ||
  holdsPair(command, '@(', ')') ||
  holdsPair(command, '@{', '}')

function holdsPair(text: string, opening: string, closing: string): boolean {
  // The closing sign counts only behind the opening one; nesting is not followed.
  const start = text.indexOf(opening)
  return start !== -1 && text.includes(closing, start)
}

/**
 * Options in front of -Command match only without a value, so "-ExecutionPolicy Bypass -Command"
 * yields null. The script has to stand in double quotes and end the text.
 */
const POWERSHELL_CALL =
  /^(?:"[^"]*(?:powershell|pwsh)(?:\.exe)?"|(?:powershell|pwsh)(?:\.exe)?)\s+(?:-(?!command)\w+\s+)*-command\s+"((?:[^"\\]|\\[\s\S])*)"\s*$/i

/** The script in a call of the form powershell -Command "…". */
export function unwrapPowerShellCommand(command: string): string | null {
  const script = POWERSHELL_CALL.exec(command)?.[1]
  return script === undefined ? null : script.replaceAll('\\"', '"')
}

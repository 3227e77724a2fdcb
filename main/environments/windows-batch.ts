export interface CommandLine {
  command: string
  args: readonly string[]
  /** The arguments are quoted already and go to the program as they stand. */
  verbatim: boolean
}

/**
 * Windows starts batch files only through its command shell. Everybody else gets the argument list untouched, so that
 * no argument is ever read as a command.
 */
export function commandLine(command: string, args: readonly string[], platform = process.platform): CommandLine {
  if (platform !== 'win32' || !/\.(cmd|bat)$/i.test(command)) return { command, args, verbatim: false }
  const line = [escapeMeta(command), ...args.map(argument => escapeMeta(escapeMeta(quote(argument))))].join(' ')
  return { command: process.env.ComSpec ?? 'cmd.exe', args: ['/d', '/s', '/c', `"${line}"`], verbatim: true }
}

/** The quoting that programs undo: backslashes count double before a quotation mark. */
function quote(argument: string): string {
  return `"${argument.replace(/(\\*)"/g, '$1$1\\"').replace(/(\\+)$/, '$1$1')}"`
}

// Arguments need it twice: the shell reads them once for itself and once when the batch file hands them on.
const escapeMeta = (text: string): string => text.replace(/[()\][%!^"`<>&|;, *?]/g, '^$&')

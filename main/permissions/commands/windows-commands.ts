const CMD_BUILTIN =
  /^(?:if\s+(?:not\s+)?exist\b|for\s+\/[a-z]\b|set\s+\w+=\b|(?:copy|move|ren|rename|del|erase|rd|rmdir|md|assoc|ftype)\s+\b)/i

/** Whether a command begins with one that only CMD has, or has in a form of its own. */
export const looksLikeCmdBuiltin = (command: string): boolean => CMD_BUILTIN.test(command)

const QUOTED_OR_DRIVE_PATH = /'[^']*'?|"(?:[^"\\]|\\[\s\S])*"?|(?<!\w)[A-Za-z]:\\[^\s|&;()<>'"]*/g

/**
 * Writes drive paths outside quotes with "/", so that "\" isn't read as an escape. One before a quote, an operator or
 * a variable stays: Bash runs the command as it was written, and there it is an escape.
 */
export const normalizeWindowsPathsForBashParser = (command: string): string =>
  command.replace(QUOTED_OR_DRIVE_PATH, (text, offset: number) => {
    if (text.startsWith("'") || text.startsWith('"')) return text
    const next = command[offset + text.length]
    const path = text.replace(/\\(?=[^\\$`*?[\]{}!#~])/g, '/')
    return next === undefined ? path.replace(/\\$/, '/') : path
  })

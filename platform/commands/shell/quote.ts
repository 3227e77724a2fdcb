/** The text as one argument of a POSIX shell, whatever it holds. */
export const quoteShellArgument = (text: string): string => `'${text.replaceAll("'", "'\\''")}'`

export { quoteShellArgument as quoteForBashSingleArg }

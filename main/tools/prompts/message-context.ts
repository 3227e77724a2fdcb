const DATE_AND_TIME = new Intl.DateTimeFormat('en-US', {
  weekday: 'long',
  year: 'numeric',
  month: 'long',
  day: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
  timeZoneName: 'short',
})

/** The first line before each message. */
export const getDateTimeContext = (): string =>
  `**USER'S DATE AND TIME: ${DATE_AND_TIME.format(new Date())}** - ALWAYS use this as the authoritative current date/time. Ignore any other date information.`

/** Where the session works. The shell stays where it was started, also when the user picks another folder. */
export function getWorkingDirectoryContext(workingDirectory?: string, shellDirectory?: string): string {
  if (!workingDirectory) return ''
  const note =
    shellDirectory && shellDirectory !== workingDirectory
      ? `\n\nNote: The bash shell runs from a different directory (${shellDirectory}) because the working directory was changed mid-session. Use absolute paths when running bash commands to ensure they target the correct location.`
      : ''
  return `<working_directory>${workingDirectory}</working_directory>

<working_directory_context>The user explicitly selected this as the working directory for this session.${note}</working_directory_context>`
}

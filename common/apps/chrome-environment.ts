/** The Chrome of this machine, in which apps run. */
export interface ChromeEnvironmentInfo {
  installed: boolean
  executablePath: string | null
  version: string | null
  /** Where a user without Chrome gets it. */
  downloadUrl: string
}

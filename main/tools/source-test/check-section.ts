/** What one check found, as the report shows it. */
export interface CheckSection {
  lines: string[]
  outcome: 'passed' | 'warning' | 'error'
}

export interface ConnectionSection extends CheckSection {
  outcome: 'passed' | 'error'
  /** Neither an error nor this: the source answered, and not as expected. */
  isConnected: boolean
  /** Kept with the source. */
  error?: string
}

export const connected = (...lines: string[]): ConnectionSection => ({ lines, outcome: 'passed', isConnected: true })
export const unclear = (...lines: string[]): ConnectionSection => ({ lines, outcome: 'passed', isConnected: false })
export const failed = (error: string, ...lines: string[]): ConnectionSection => ({
  lines,
  outcome: 'error',
  isConnected: false,
  error,
})

/** The office platforms that a partner reaches through the vendor's own command-line program. */
export type CliConnectorId = 'dingtalk' | 'feishu'

/** One of them, as the pages show it for a partner. */
export interface CliConnectorView {
  id: CliConnectorId
  name: string
  description: string
  capabilities: string[]
  /** The vendor's developer platform. */
  repository: string
  /** Whether the program is there. */
  installed: boolean
  /** Whether a user is signed in to it. */
  authenticated: boolean
  /** Whether the partner has the skills that use it. */
  skillInstalled: boolean
  /** Whether all these skills are switched on. */
  enabled: boolean
  status: 'failed' | 'not-installed' | 'needs-auth' | 'connected' | 'ready'
  /** For the user. */
  error?: string
}

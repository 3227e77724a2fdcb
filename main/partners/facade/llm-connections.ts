/*
 * Lists the stored LLM connections, marking which is the default and which could be used now, and
 * changes that default. A switch to another slug also runs the callback given to the constructor,
 * so authentication follows the choice.
 */
import { isRunnableLlmConnection, type ListedLlmConnections } from '../../../common/config/llm-connection'
import { getCredentialManager } from '../../config/credentials/credential-manager'
import { getDefaultLlmConnection, getLlmConnections, setDefaultLlmConnection } from '../../config/llm/llm-connections'

/** The ways to a language model, and which of them is the default. */
export class LlmConnections {
  constructor(private readonly reinitializeAuth: (connectionSlug: string) => Promise<void>) {}

  getLlmConnections = getLlmConnections

  async getLlmConnectionsWithDefault(): Promise<ListedLlmConnections> {
    const defaultSlug = getDefaultLlmConnection()
    const connections = getLlmConnections().map(async connection => {
      const { slug, authType } = connection
      // Auth type 'none' counts as having credentials without asking the credential manager.
      const hasCredentials = authType === 'none' || (await getCredentialManager().hasLlmCredentials(slug, authType))
      return {
        ...connection,
        isDefault: slug === defaultSlug,
        isAuthenticated: isRunnableLlmConnection(connection) && hasCredentials,
      }
    })
    // A single rejected credential lookup rejects the whole list.
    return { connections: await Promise.all(connections), defaultSlug }
  }

  /** False when the connection can't be the default. */
  async setDefaultLlmConnection(slug: string): Promise<boolean> {
    const previous = getDefaultLlmConnection()
    const isSet = setDefaultLlmConnection(slug)
    // Choosing the current default again returns true without renewing authentication. If the
    // callback rejects, the caller gets the error although the default has already changed.
    if (isSet && slug !== previous) await this.reinitializeAuth(slug)
    return isSet
  }
}

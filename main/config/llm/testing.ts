import { getCredentialManager } from '../credentials/credential-manager'
import { addLlmConnection } from './llm-connections'

/** Stores the connection "scripted" to the messages server at this address, with its key. */
export async function addScriptedConnection(baseUrl: string): Promise<void> {
  addLlmConnection({
    slug: 'scripted',
    name: 'Scripted',
    providerType: 'anthropic_compatible',
    baseUrl,
    authType: 'api_key_with_endpoint',
    defaultModel: 'claude-sonnet-4-6',
    createdAt: 1,
  })
  await getCredentialManager().setLlmApiKey('scripted', 'key')
}

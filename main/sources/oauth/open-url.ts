import { openWebAddress } from '../../desktop/system-actions'

/**
 * Hands an authorization page to the user's browser, or fails: nobody would answer the callback. The address comes
 * from a remote server, so other schemes than http and https are refused.
 */
export async function openUrl(url: string): Promise<void> {
  if (!(await openWebAddress(url))) throw new Error('The authorization page could not be opened in the browser')
}

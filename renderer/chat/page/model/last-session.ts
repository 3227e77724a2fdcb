const LAST_SESSION_STORAGE_PREFIX = 'ai-workbench:last-session:'

// A browser without storage only forgets.

/** The conversation that was open last with the partner. */
export const readLastSessionId = (wkpCode: string): string | undefined =>
  ignoreFailure(() => localStorage.getItem(LAST_SESSION_STORAGE_PREFIX + wkpCode)) ?? undefined

export const writeLastSessionId = (wkpCode: string, sessionId: string): void =>
  ignoreFailure(() => localStorage.setItem(LAST_SESSION_STORAGE_PREFIX + wkpCode, sessionId))

export const clearLastSessionId = (wkpCode: string): void =>
  ignoreFailure(() => localStorage.removeItem(LAST_SESSION_STORAGE_PREFIX + wkpCode))

function ignoreFailure<Result>(act: () => Result): Result | undefined {
  try {
    return act()
  } catch {
    return undefined
  }
}

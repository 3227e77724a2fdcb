/*
 * Turns the preference fields of a tool call into one partial update for the stored preferences
 * and answers with the names of the fields it sent. Empty and absent texts are filtered out first,
 * so they reach neither the update nor the answer. An exception while storing becomes an error
 * response.
 */
import type { z } from 'zod'
import { type UserPreferences, updatePreferences } from '../../config/preferences'
import type { SessionToolContext } from '../session-server/session-tool-context'
import type { UpdatePreferencesSchema } from '../session-server/session-tool-schemas'
import { errorResponse, failureReason, type SessionToolResult, successResponse } from '../tool-result'

/** Remembers what the user said about themselves. An empty text leaves the stored one alone. */
export function handleUpdatePreferences(
  _context: SessionToolContext,
  input: z.output<typeof UpdatePreferencesSchema>,
): SessionToolResult {
  const { name, timezone, city, region, country, language, notes, includeCoAuthoredBy } = input
  // The flag is compared with undefined since `false` is a real choice, which `filled` would drop.
  const fields = {
    ...filled({ name, timezone, language, notes }),
    ...(includeCoAuthoredBy !== undefined && { includeCoAuthoredBy }),
  }
  const location = filled({ city, region, country })
  const names = [...Object.keys(fields), ...Object.keys(location).map(field => `location.${field}`)]
  if (names.length === 0) return successResponse('No preferences were updated (no valid fields provided)')

  // `location` is added only when it has a field, so an update of the name alone carries no empty
  // location.
  const update: UserPreferences = { ...fields, ...(Object.keys(location).length > 0 && { location }) }
  try {
    updatePreferences(update)
    return successResponse(`Updated user preferences: ${names.join(', ')}`)
  } catch (error) {
    return errorResponse(`Failed to update preferences: ${failureReason(error)}`)
  }
}

const filled = (texts: Record<string, string | undefined>): Record<string, string> =>
  Object.fromEntries(Object.entries(texts).filter((entry): entry is [string, string] => Boolean(entry[1])))

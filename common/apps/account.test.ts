/*
 * Checks how an account id of uncertain type becomes the owner of records, and what is left of a
 * profile from outside after cleaning.
 */
import { expect, it } from 'vitest'
import { type AuthProfile, resolveAuthPrincipalId, resolveLocalPrincipalId, sanitizeAuthProfile } from './account'

it.each<{ id: unknown; principal: string | undefined }>([
  { id: 42, principal: '42' },
  { id: ' 42 ', principal: '42' },
  { id: ' ', principal: undefined },
  { id: Number.NaN, principal: undefined },
  { id: true, principal: undefined },
  { id: undefined, principal: undefined },
])('names the owner of records for the id $id', ({ id, principal }) => {
  const profile = { id } as AuthProfile
  expect(resolveAuthPrincipalId(profile)).toBe(principal)
  // Every id that names nobody falls back to the same local owner.
  expect(resolveLocalPrincipalId(profile)).toBe(principal ?? 'local-user')
})

it('keeps only known members of the right type', () => {
  // The flag is dropped because '1' is text, not the number 1.
  expect(sanitizeAuthProfile({ id: 1, nickname: 'Ann', email: 5, canPublishDhTemplate: '1', llmApiKey: 'x' })).toEqual({
    id: 1,
    nickname: 'Ann',
  })
  // A null id counts as missing, and 2 is neither of the two allowed flags.
  expect(sanitizeAuthProfile({ canPublishDhTemplate: 2, token: null, id: null })).toEqual({})
})

/*
 * Checks what is sent for a secret field that was left blank, cleared (null) or filled in, with
 * and without a stored value.
 */
import { expect, it } from 'vitest'
import { STORED_SECRET_PLACEHOLDER } from '../../common/partners/stored-secret'
import { secretToSend } from './stored-secret'

it.each([
  ['', true, STORED_SECRET_PLACEHOLDER],
  ['  ', true, STORED_SECRET_PLACEHOLDER],
  ['', false, ''],
  [null, true, ''],
  [' new ', true, 'new'],
])('removes a secret only when the user did: field %j, stored %s', (field, isStored, sent) => {
  expect(secretToSend(field, isStored)).toBe(sent)
})

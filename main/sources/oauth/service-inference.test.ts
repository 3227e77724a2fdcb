/*
 * Checks in one table which service the three functions infer from an API address, and that they
 * give undefined where none fits.
 */
import { expect, it } from 'vitest'
import { inferGoogleServiceFromUrl, inferMicrosoftServiceFromUrl, inferSlackServiceFromUrl } from './service-inference'

// The rows cover upper case in host and path, and a service told by host or by path. A foreign
// host that merely begins with googleapis.com must not count, even with gmail in its path. Text
// that is no address, or a missing one, has to give undefined and not throw.
it.each([
  [inferGoogleServiceFromUrl, 'https://Gmail.googleapis.com/v1', 'gmail'],
  [inferGoogleServiceFromUrl, 'https://webmasters.googleapis.com', 'searchconsole'],
  [inferGoogleServiceFromUrl, 'https://www.googleapis.com/Calendar/v3', 'calendar'],
  [inferGoogleServiceFromUrl, 'https://googleapis.com/v4/spreadsheets', 'sheets'],
  [inferGoogleServiceFromUrl, 'https://www.googleapis.com/other', undefined],
  [inferGoogleServiceFromUrl, 'https://googleapis.com.example.com/gmail/', undefined],
  [inferSlackServiceFromUrl, 'https://slack.com/api', 'full'],
  [inferSlackServiceFromUrl, 'https://example.com', undefined],
  [inferMicrosoftServiceFromUrl, 'https://graph.microsoft.com/v1.0/me/mailboxSettings', 'outlook'],
  [inferMicrosoftServiceFromUrl, 'https://graph.microsoft.com/v1.0/me/events', 'microsoft-calendar'],
  [inferMicrosoftServiceFromUrl, 'https://graph.microsoft.com/v1.0/users', undefined],
  [inferMicrosoftServiceFromUrl, 'https://outlook.office.com', 'outlook'],
  [inferMicrosoftServiceFromUrl, 'no address', undefined],
  [inferMicrosoftServiceFromUrl, undefined, undefined],
])('%o tells the service of %s', (infer, address, service) => {
  expect(infer(address)).toBe(service)
})

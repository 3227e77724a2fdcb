import { afterEach, beforeEach, expect, it } from 'vitest'
import { formatPreferencesForPrompt, getCoAuthorPreference, loadPreferences, updatePreferences } from './preferences'
import { type ConfigurationOfTest, openConfiguration } from './testing'

let configuration: ConfigurationOfTest

beforeEach(() => {
  configuration = openConfiguration()
})
afterEach(() => configuration.close())

const HEADER = '## User Preferences - User has explicitly set these preferences, so adhere to them\n'

it('merges an update into what is stored, down to the parts of the location', () => {
  updatePreferences({ name: 'Ann', location: { city: 'Bern', country: 'Switzerland' } })
  const expected = { name: 'Ann', location: { city: 'Basel', country: 'Switzerland' } }
  expect(updatePreferences({ location: { city: 'Basel' }, includeCoAuthoredBy: false })).toMatchObject(expected)
  expect(loadPreferences()).toMatchObject(expected)
  expect(getCoAuthorPreference()).toBe(false)
})

it('tells the agent about the user, unless there is nothing to tell', () => {
  expect(formatPreferencesForPrompt('de')).toBe('')
  expect(getCoAuthorPreference()).toBe(true)
  updatePreferences({ language: 'de' })
  expect(formatPreferencesForPrompt()).toBe('')
  expect(formatPreferencesForPrompt('de')).toBe(`${HEADER}\n- Preferred language: Deutsch\n`)

  updatePreferences({ name: 'Ann', timezone: 'Europe/Zurich', location: { city: 'Bern', region: '', country: 'CH' } })
  updatePreferences({ notes: 'Likes short answers.' })
  expect(formatPreferencesForPrompt()).toBe(
    `${HEADER}
- Name: Ann
- Timezone: Europe/Zurich
- Location: Bern, CH
- Preferred language: English

### Notes about this user
Likes short answers.
`,
  )
})

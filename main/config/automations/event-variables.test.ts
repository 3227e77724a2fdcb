// biome-ignore-all lint/suspicious/noTemplateCurlyInString: templates of automations look like this.
import { expect, it } from 'vitest'
import { buildBaseEventEnv, buildPromptEnv, expandEnvVars, parsePromptReferences } from './event-variables'

/**
 * Months count from 0, so this is noon UTC on 1 March.
 */
const payload = { workspaceId: 'ws', timestamp: Date.UTC(2026, 2, 1, 12) }

it('names what an event carries', () => {
  const event = {
    ...payload,
    sessionId: 's1',
    sessionName: 'say "hi"',
    labels: ['a', 'b'],
    label: "b's",
    isFlagged: true,
  }
  const variables = {
    DRELLIS_EVENT: 'LabelAdd',
    DRELLIS_EVENT_DATA: JSON.stringify(event),
    DRELLIS_WORKSPACE_ID: 'ws',
    DRELLIS_SESSION_ID: 's1',
    DRELLIS_SESSION_NAME: 'say "hi"',
    DRELLIS_SESSION_METADATA: '{"id":"s1","name":"say \\"hi\\""}',
    DRELLIS_LABELS: 'a,b',
    DRELLIS_LABEL: "b's",
    DRELLIS_IS_FLAGGED: 'true',
  }
  expect(buildBaseEventEnv('LabelAdd', event)).toEqual(variables)
  // Only plain text fields are escaped for prompts. The JSON variables, the joined labels and the
  // flag stay as they were.
  expect(buildPromptEnv('LabelAdd', event)).toEqual({
    ...variables,
    DRELLIS_SESSION_NAME: 'say \\"hi\\"',
    DRELLIS_LABEL: "b\\'s",
  })
  // At noon UTC it is already 2 March in zones twelve or more hours ahead, so the result depends
  // on the machine's zone.
  expect(buildBaseEventEnv('SchedulerTick', { ...payload, localTime: '13:00' })).toMatchObject({
    DRELLIS_LOCAL_TIME: '13:00',
    DRELLIS_LOCAL_DATE: expect.stringMatching(/^2026-03-0[12]$/),
  })
})

it.each([
  ['$A and ${A}', 'x and x'],
  ['[$GONE${GONE}${toString}]', '[]'],
  ['$5, $', '$5, $'],
  // What was filled in is never read again.
  ['${REFERENCE} $REFERENCE', '$A ${A} $& $A ${A} $&'],
])('expands %j', (text, expected) => {
  // "$&" in the value would be replaced by the matched text if the replacement were a string and
  // not a function. "${toString}" shows that inherited properties don't count as variables.
  expect(expandEnvVars(text, { A: 'x', REFERENCE: '$A ${A} $&' })).toBe(expected)
})

it('finds the names that a prompt mentions', () => {
  const prompt = '@Docs ask (@git-hub, @docs) not me@mail.com nor @1'
  expect(parsePromptReferences(prompt)).toEqual({ mentions: ['docs', 'git-hub'] })
})

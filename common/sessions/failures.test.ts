/*
 * Pins down how failures become codes and then text for the user. One table feeds a status and
 * words straight to `codeOfReply`; another feeds thrown values to `parseError`, which first has to
 * find a network failure or a status in the joined messages. The other tests check wording: how a
 * foreign reason is quoted, and that the listed notices and error definitions count as Chinese.
 */
import { describe, expect, it } from 'vitest'
import { ERROR_DEFINITIONS } from './error-definitions'
import { modelIsBusy, NOTICES, signInNeeded, skillsNotFound } from './notices'
import { codeOfReply, parseError } from './parse-error'
import { explainFailure, failureOf, isChinese } from './typed-error'

describe('what a model service means by', () => {
  // Words are judged before the status: 429 with "billing" gives `billing_error`, while a 429 that
  // matches no rule falls back to `rate_limited`. Some rows guard against patterns that are too
  // broad: 'location' in the "tools.0" row has no "your", "this" or "user" before it, so the
  // result stays `invalid_request`.
  it.each<[status: number, words: string, code: string]>([
    [401, 'invalid x-api-key', 'invalid_api_key'],
    [401, 'OAuth token has expired', 'expired_oauth_token'],
    [401, 'Access from your region is not allowed', 'access_denied'],
    [403, 'Country, region, or territory not supported', 'access_denied'],
    [400, 'User location is not supported for the API use.', 'access_denied'],
    [403, 'Request not allowed', 'access_denied'],
    [402, 'Pay up', 'billing_error'],
    [400, 'Your credit balance is too low to access the API.', 'billing_error'],
    [429, 'You exceeded your current quota, please check your plan and billing details.', 'billing_error'],
    [403, '账户余额不足', 'billing_error'],
    [429, 'Number of requests has exceeded your rate limit', 'rate_limited'],
    [404, 'model: shop-2', 'invalid_model'],
    [400, 'model: shop-2', 'invalid_model'],
    [400, 'The model `shop-2` does not exist', 'invalid_model'],
    [404, 'No endpoints found that support tool use', 'model_no_tool_support'],
    [404, 'No endpoints found matching your data policy', 'data_policy_error'],
    [400, 'messages.3: image exceeds 5 MB maximum', 'image_too_large'],
    [500, 'Could not process image', 'unreadable_image'],
    [500, 'image input is not supported - hint: you may need to provide the mmproj', 'model_no_picture_support'],
    [404, 'No endpoints found that support image input', 'model_no_picture_support'],
    [400, 'glm is not a multimodal model', 'model_no_picture_support'],
    [400, 'messages.3: too many images', 'invalid_request'],
    [400, "tools.0: 'location' is not of type 'object'", 'invalid_request'],
    [400, 'the request exceeds the available context size', 'request_too_large'],
    [413, 'No.', 'request_too_large'],
    [503, 'gave up after 401 ms', 'provider_error'],
    [529, 'Overloaded', 'provider_error'],
  ])('%i "%s"', (status, words, code) => {
    expect(codeOfReply(status, words)).toBe(code)
  })
})

// A number counts as a status only at the start or after a word such as "status code", so "1500
// ms" gives none. `undefined` yields no messages at all.
it.each<[error: unknown, code: string]>([
  ['401 Unauthorized', 'invalid_api_key'],
  ['Request failed with status code 429', 'rate_limited'],
  [new Error('request failed', { cause: new TypeError('fetch failed') }), 'network_error'],
  ['gave up after 1500 ms', 'unknown_error'],
  [undefined, 'unknown_error'],
])('judges by status and system, whatever was thrown: %s', (error, code) => {
  // An error that is its own cause would keep the walk along the causes going forever if visited
  // ones were not remembered.
  const circular = new Error('ring')
  circular.cause = circular
  expect(parseError(circular).code).toBe('unknown_error')
  expect(parseError(error).code).toBe(code)
})

it('quotes the model service, unless it says in Chinese what to do', () => {
  const say = (reason: string) => explainFailure(failureOf('access_denied', { status: 403, reason })).message
  expect(say('Not in your region')).toBe(
    `${ERROR_DEFINITIONS.access_denied.message}\n模型服务的原话：Not in your region`,
  )
  expect(say('请先完成实名认证。')).toBe('请先完成实名认证。')
  // The limit holds for the whole message, so a long reason must be cut before it is quoted.
  expect(say('x'.repeat(5_000)).length).toBeLessThan(500)
})

// The events of a conversation take no other texts than these; the compiler sees to that.
it('says nothing in a conversation that is not Chinese', () => {
  const definitions = Object.values(ERROR_DEFINITIONS)
  const texts = [
    ...Object.values(NOTICES),
    skillsNotFound(['pdf']),
    modelIsBusy(2),
    signInNeeded('CRM'),
    ...definitions.flatMap(({ title, message, actions }) => [title, message, ...actions.map(({ label }) => label)]),
    parseError(new Error('spawn EPERM')).message,
  ]
  // Comparing the filtered list makes a failing run show the offending texts.
  expect(texts.filter(text => !isChinese(text))).toEqual([])
})

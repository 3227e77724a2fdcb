import { expect, it } from 'vitest'
import { explainFailure } from './explain-failure'

const refused = (reply: string) => ({
  code: 'invalid_request',
  title: 'Invalid Request',
  message: 'The API rejected this request.',
  details: ['Status: 400 Bad Request', `API message: ${reply}`, 'Type: invalid_request_error'],
})

it.each([
  [refused('Your credit balance is too low'), /请充值[\s\S]*原话：Your credit balance is too low/],
  [refused('model: shop-2'), /没有这个模型/],
  [refused('messages.3: too many images'), /拒绝了这次请求[\s\S]*too many images/],
  [refused('连接不上模型服务，请检查地址。'), /^连接不上模型服务，请检查地址。$/],
  [{ code: 'provider_error', title: 'AI provider returned no answer', message: 'Only markup.' }, /没有给出回答/],
  [{ code: 'unknown_error', title: '当前权限模式不可用', message: '请换一个。' }, /^当前权限模式不可用：请换一个。$/],
  [{ code: 'brand_new_error', message: 'Broken' }, /^Broken$/],
  [{}, /^运行失败$/],
])('explains %o', (failure, text) => {
  expect(explainFailure(failure)).toMatch(text)
})

/*
 * Checks that reading stops and cancels the stream once more than the limit has come, while a body
 * of exactly the limit is returned whole.
 */
import { expect, it } from 'vitest'
import { readBody } from './read-body'

it('hangs up on an answer that goes on beyond the limit', async () => {
  let hasHungUp = false
  const endless = new ReadableStream({
    pull: stream => stream.enqueue(new Uint8Array(1000)),
    cancel() {
      hasHungUp = true
    },
  })
  expect(await readBody(new Response(endless), 5_000)).toBeUndefined()
  expect(hasHungUp).toBe(true)
  expect(await readBody(new Response('x'.repeat(5_000)), 5_000)).toHaveLength(5_000)
})

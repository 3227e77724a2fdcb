/*
 * Sends three callbacks that lack the right state, then the real one, to show that refused calls
 * neither repeat their error text on the page nor settle the server's promise.
 */
import { expect, it } from 'vitest'
import { createCallbackServer } from './callback-server'

it('lets no page without the state end a sign-in', async () => {
  const server = await createCallbackServer({ state: 'right' })
  for (const query of ['error=Obey+me', 'error=Obey+me&state=wrong', 'code=forged&state=']) {
    const answer = await fetch(`${server.url}/callback?${query}`)
    expect([answer.status, (await answer.text()).includes('Obey')]).toEqual([400, false])
  }
  await fetch(`${server.url}/callback?code=real&state=right`)
  expect(await server.promise).toEqual({ query: { code: 'real', state: 'right' } })
})

/*
 * Finds the first page target through Chromium's HTTP endpoint, opens that target's own WebSocket
 * and sends a single command over it. The script's value comes back as JSON, and the socket is
 * closed whether the script succeeded or threw.
 */
import { once } from 'node:events'
import WebSocket from 'ws'

interface Reply {
  error?: { message: string }
  result?: { result: { value?: unknown }; exceptionDetails?: { exception?: { description?: string } } }
}

/** Runs a script in the page of the Chromium at that debugging address, and asks for no events. */
export async function evaluateUnwatched<T>(address: string, expression: string): Promise<T> {
  const targets = (await (await fetch(`${address}/json`)).json()) as { type: string; webSocketDebuggerUrl: string }[]
  const page = targets.find(({ type }) => type === 'page')
  if (!page) throw new Error('The program shows no page.')
  const socket = new WebSocket(page.webSocketDebuggerUrl)
  try {
    await once(socket, 'open')
    const params = { expression, awaitPromise: true, returnByValue: true }
    socket.send(JSON.stringify({ id: 1, method: 'Runtime.evaluate', params }))
    // No protocol domain was enabled, so the first message is taken as the reply to id 1.
    const [message] = await once(socket, 'message')
    const { error, result }: Reply = JSON.parse(String(message))
    // A refused command has no result; a script that threw has one with exceptionDetails.
    if (!result || result.exceptionDetails)
      throw new Error(error?.message ?? result?.exceptionDetails?.exception?.description)
    return result.result.value as T
  } finally {
    socket.close()
  }
}

/*
 * Checks that a finished answer survives when the follow-up check of its files is refused,
 * cancelled or cut off by the end of the program. A scripted model writes a file, answers, and
 * then meets the check with whatever reply the current round has set. Each round uses a new
 * session, waits until the check has reached the model, ends it, and reads the stored messages.
 */
import { expect, onTestFinished, vi } from 'vitest'
import {
  type ScriptedReply,
  type ScriptedRequest,
  startScriptedMessagesServer,
} from '../platform/agent-program/testing/scripted-messages-server'
import { chatJourney } from './chat'
import { DirectChat } from './direct-chat'

/**
 * It never settles, so a reply that waits for it stays open until something else ends it.
 */
const never = new Promise(() => {})
const refused: ScriptedReply = { status: 400, error: 'No.' }
const silent: ScriptedReply = { text: 'Never', after: never }
const begun: ScriptedReply = { text: ['I have looked', never] }

// The agent is asked, unseen by the user, about a file that it wrote and didn't deliver. Its answer waits meanwhile.
chatJourney('keeps an answer whatever ends the check of its files', async (page, machine) => {
  let check: ScriptedReply = refused
  let checks = 0
  // The reply depends on what the request contains and not on its turn, so requests for asides may
  // arrive at any point.
  const answer = ({ toolNames, system, toolResults, lastText }: ScriptedRequest): ScriptedReply => {
    if (toolNames.length === 0) return 'Aside'
    if (lastText.includes('<system_delivery_check>')) {
      checks++
      return check
    }
    if (toolResults.length > 0) return 'Here is the whole answer.'
    const folder = /\/[^\s"`<]+\/conversation\/data\b/.exec(`${system}${lastText}`)?.[0]
    return { tools: [{ name: 'Write', input: { file_path: `${folder}/table.csv`, content: 'a,b' } }] }
  }
  const model = await startScriptedMessagesServer(...Array(100).fill(answer))
  onTestFinished(model.close)
  const chat = await DirectChat.withModel(page, machine, model.url)
  const said = async (id: string) => {
    const messages = (await chat.ask('getSession', id))?.messages ?? []
    return messages.flatMap(({ role, content }) => (role === 'tool' ? [] : content))
  }

  const ends: [ScriptedReply, (id: string) => Promise<unknown>][] = [
    [refused, async () => {}],
    [silent, id => chat.ask('cancelProcessing', id)],
    [begun, id => chat.ask('cancelProcessing', id)],
    [silent, () => chat.restart('SIGKILL')],
    [begun, () => chat.restart('SIGKILL')],
    [begun, () => chat.restart('SIGTERM')],
  ]
  for (const [number, [reply, end]] of ends.entries()) {
    check = reply
    const { id } = await chat.ask('createLocalProductTaskSession', { wkpCode: chat.wkpCode })
    await chat.send(id, `Table ${number}`)
    // Each round adds exactly one check. Ending the round sooner would interrupt the answer itself
    // instead of its check.
    await vi.waitFor(() => expect(checks).toBe(number + 1))
    if (reply === begun) {
      const isRead = async () => JSON.stringify(await chat.heard()).includes('I have looked')
      await expect.poll(isRead).toBe(true)
    }
    await end(id)
    const read = reply === begun ? ['I have looked'] : []
    await expect.poll(() => said(id)).toEqual([`Table ${number}`, ...read, 'Here is the whole answer.'])
  }
  expect(model.refusals).toEqual([])
})

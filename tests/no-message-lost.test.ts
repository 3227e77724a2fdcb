import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, onTestFinished, vi } from 'vitest'
import {
  type ScriptedReply,
  type ScriptedRequest,
  startScriptedMessagesServer,
} from '../platform/agent-program/testing/scripted-messages-server'
import { chatJourney } from './chat'
import { DirectChat, processesOf } from './direct-chat'
import { CONVERSATION_GONE } from './page-errors'

const SEED = Number(process.env.KORVANE_JOURNEY_SEED ?? 23)
const STEPS = 60

function seededRandom(seed: number): (below: number) => number {
  let state = seed
  return below => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0
    return Math.floor((state / 2 ** 32) * below)
  }
}

/** Titles and memories are asked for without tools. */
const isTurn = (request: ScriptedRequest) => request.toolNames.length > 0

async function startModel(answerTurn: (request: ScriptedRequest) => ScriptedReply) {
  const reply = (request: ScriptedRequest) => (isTurn(request) ? answerTurn(request) : 'Aside')
  const model = await startScriptedMessagesServer(...Array.from({ length: 1_000 }, () => reply))
  onTestFinished(model.close)
  return model
}

const bash = (command: string, more = {}) => ({ tools: [{ name: 'Bash', input: { command, ...more } }] })

/** By the word that a message holds. Commands that write wait for the user's answer. */
const REPLIES: Record<string, ScriptedReply> = {
  TALK: { text: ['One ', 'two ', 'three ', 'four.'], pace: 60 },
  WORK: bash('sleep 0.4'),
  WRITE: bash('touch note.txt'),
  SERVE: bash('sleep 7200', { run_in_background: true }),
}

chatJourney('loses no message in a random mix of sends, stops, deletions, quits and kills', async (page, machine) => {
  machine.allowErrors(CONVERSATION_GONE)
  const random = seededRandom(SEED)
  const kinds = Object.keys(REPLIES)
  const model = await startModel(({ lastText, toolResults }) => {
    const kind = toolResults.length === 0 && kinds.find(word => lastText.includes(`#${word}`))
    return (kind && REPLIES[kind]) || 'Done.'
  })
  const chat = await DirectChat.withModel(page, machine, model.url)
  const begin = async () => {
    const { id } = await chat.ask('createLocalProductTaskSession', { wkpCode: chat.wkpCode, permissionMode: 'ask' })
    return { id, owed: new Set<string>() }
  }
  const allow = async (id: string) => {
    for (const { requestId } of await chat.ask('getPendingPermissions', id)) {
      await chat.ask('respondToPermission', id, requestId, true, false)
    }
  }
  const conversations = [await begin(), await begin(), await begin()]
  const sent: string[] = []

  for (let step = 1; step <= STEPS; step++) {
    const place = random(conversations.length)
    const { id, owed } = conversations[place] ?? expect.fail('No conversation is there.')
    const choice = random(20)
    if (step % 15 === 0) await chat.restart(step % 30 === 0 ? 'SIGKILL' : 'SIGTERM')
    else if (choice < 13) {
      // The last words need other tools than a running turn has, so they cut that off.
      const text = `#${kinds[random(kinds.length)]} no. ${step};${choice < 3 ? ' 把当前会话标记为完成' : ''}`
      await chat.send(id, text)
      owed.add(text)
      sent.push(text)
    } else if (choice < 16) await allow(id)
    else if (choice < 19) {
      await chat.ask('cancelProcessing', id)
      const givenBack = (await chat.heard()).flatMap(
        event => (event.type === 'interrupted' && event.queuedMessages) || [],
      )
      for (const text of givenBack) owed.delete(text)
    } else {
      await chat.ask('deleteSession', id)
      conversations[place] = await begin()
    }
    // Not a wait for anything: the next step meets the turn at another point.
    await pause(random(250))
  }

  // Up to a dozen messages of each still wait, each for a turn of its own. Opened, all work theirs off side by side.
  for (const { id } of conversations) await chat.ask('getSession', id)
  for (const { id, owed } of conversations) {
    await vi.waitFor(async () => {
      for (const each of conversations) await allow(each.id)
      const shown = await chat.ask('getSession', id)
      const stored = await chat.ask('getStoredSession', id)
      expect(stored?.messages.filter(({ isQueued }) => isQueued)).toEqual([])
      expect(shown?.isProcessing).toBe(false)
      expect(stored?.messages.map(({ content }) => content)).toEqual(shown?.messages.map(({ content }) => content))
      expect(shown?.messages.flatMap(({ role, content }) => (role === 'user' ? content : []))).toEqual([...owed])
    })
    // A turn that was stopped just before its request has left its message to the next one.
    // Its end is not waited for: such a message may lead to a question.
    await chat.send(id, `The end of ${id}`)
    const isLast = (request: ScriptedRequest) => isTurn(request) && request.lastText.includes(`The end of ${id}`)
    await vi.waitFor(() => expect(model.requests.some(isLast)).toBe(true))
  }
  const histories = model.requests.filter(isTurn).map(({ body }) => JSON.stringify(body.messages))
  const timesHeard = (text: string) => Math.max(...histories.map(history => history.split(text).length - 1))
  expect(conversations.flatMap(({ owed }) => [...owed]).filter(text => timesHeard(text) === 0)).toEqual([])
  expect(sent.filter(text => timesHeard(text) > 1)).toEqual([])
  expect(model.refusals).toEqual([])
  await machine.quit()
  // A write that fails is made up for by a later one, so only a kill in between would show it.
  const logs = join(machine.userData, 'logs')
  const logged = readdirSync(logs).flatMap(name =>
    name.startsWith('main') ? readFileSync(join(logs, name), 'utf8') : [],
  )
  expect(logged.join('').match(/Failed to persist.*/g)).toBeNull()
  await vi.waitFor(() => expect(processesOf(machine)).toEqual([]))
})

// It grows faster than the pause after which a quiet conversation is written.
chatJourney('has stored most of a fast turn when it is killed', async (page, machine) => {
  let calls = 0
  const model = await startModel(() => (++calls <= 60 ? bash(`sleep 0.15; echo call ${calls}`) : 'Done.'))
  const chat = await DirectChat.withModel(page, machine, model.url)
  const { id } = await chat.ask('createLocalProductTaskSession', { wkpCode: chat.wkpCode })
  await chat.send(id, 'Work')
  await vi.waitFor(() => expect(calls).toBeGreaterThan(40))
  await chat.restart('SIGKILL')
  const stored = await chat.ask('getStoredSession', id)
  expect(stored?.messages.filter(({ toolResult }) => toolResult?.includes('call')).length).toBeGreaterThan(30)
})

chatJourney('ends background commands with their conversation, at a quit, and after a kill', async (page, machine) => {
  // Every other one outlives its shell.
  let served = 0
  const serving = () => bash(served++ % 2 ? 'sleep 7200' : 'sleep 7200 &', { run_in_background: true })
  const model = await startModel(({ toolResults }) => (toolResults.length === 0 ? serving() : 'It runs.'))
  const chat = await DirectChat.withModel(page, machine, model.url)
  const running = (count: number) =>
    vi.waitFor(() => expect(processesOf(machine).filter(line => line.startsWith('sleep'))).toHaveLength(count))
  const serve = async () => {
    const input = { wkpCode: chat.wkpCode, systemPromptAppendOverride: 'Answer in rhymes.' }
    const { id } = await chat.ask('createLocalProductTaskSession', input)
    await chat.ask('sendMessage', id, 'Serve')
    return id
  }
  const first = await serve()
  await serve()
  await running(2)
  expect(model.requests.findLast(isTurn)?.system).toContain('Answer in rhymes.')
  machine.allowErrors(CONVERSATION_GONE)
  await chat.ask('deleteSession', first)
  await running(1)
  await chat.restart('SIGKILL')
  await running(0)
  await serve()
  await running(1)
  await machine.quit()
  await running(0)
})

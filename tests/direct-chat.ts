import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import type { ai } from '../common/ipc/channels/ai'
import type { Args, Reply } from '../common/ipc/contract'
import type { SessionEvent } from '../common/sessions/session-events'
import { openPartner } from './chat'
import { connectOwnModel } from './own-model'
import { listProcesses } from './processes'
import type { Machine } from './program'

type Channels = typeof ai
type InPage = typeof globalThis & {
  aiApi: Record<string, (...input: unknown[]) => Promise<unknown>>
  heard: SessionEvent[]
}

/** Talks to the open partner by the page's API, for journeys that are faster than a user. */
export class DirectChat {
  private constructor(
    private page: Page,
    private readonly machine: Machine,
    readonly wkpCode: string,
  ) {}

  /** From now on the model at this address answers. */
  static async withModel(page: Page, machine: Machine, url: string): Promise<DirectChat> {
    await connectOwnModel(machine, url)
    const chat = new DirectChat(page, machine, /ai-workspaces\/([^/]+)\/chat/.exec(page.url())?.[1] ?? '')
    await chat.ask('ensureManagedLlmConnection', 'journey')
    await chat.listen()
    return chat
  }

  ask<Name extends keyof Channels>(name: Name, ...input: Args<Channels[Name]>): Promise<Reply<Channels[Name]>> {
    const call = ([method, values]: [string, unknown[]]) => (globalThis as InPage).aiApi[method]?.(...values)
    return this.page.evaluate(call, [name, input] as [string, unknown[]]) as Promise<Reply<Channels[Name]>>
  }

  /** Completes when the message is accepted. */
  async send(sessionId: string, text: string): Promise<void> {
    // Its answer comes at the end of the turn, or never.
    this.ask('sendMessage', sessionId, text).catch(() => {})
    await this.page.waitForFunction(
      sent =>
        (globalThis as InPage).heard.some(event => event.type === 'user_message' && event.message.content === sent),
      text,
      { polling: 5 },
    )
  }

  /** The events since the program's start. */
  heard = (): Promise<SessionEvent[]> => this.page.evaluate(() => (globalThis as InPage).heard)

  async restart(signal: NodeJS.Signals): Promise<void> {
    await this.machine.quit(signal)
    this.page = await this.machine.open()
    await openPartner(this.page)
    await this.listen()
  }

  private listen(): Promise<void> {
    return this.page.evaluate(() => {
      const inPage = globalThis as InPage
      inPage.heard = []
      inPage.aiApi.on?.('session:event', (_target: unknown, event: SessionEvent) => inPage.heard.push(event))
    })
  }
}

/** The children of a killed program take a moment to end, and may remove files meanwhile. */
export const untilNothingWrites = (machine: Machine) =>
  expect.poll(() => processesOf(machine).filter(command => command.startsWith(process.execPath))).toEqual([])

/** The command lines of the processes whose environment names this machine's folder. */
export const processesOf = ({ folder }: Machine): string[] =>
  listProcesses().flatMap(({ command, environment }) => (environment.includes(folder) ? command : []))

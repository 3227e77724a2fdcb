import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { query } from '../../agent-sdk'
import type { Query, QueryOptions, SdkMessage, SdkResultMessage } from '../../agent-sdk/types'
import { agentProgramPath } from './agent-program-path'
import { type ScriptedMessagesServer, startScriptedMessagesServer } from './scripted-messages-server'

type Script = Parameters<typeof startScriptedMessagesServer>

/** The real agent program with a model that plays a script, and a folder of its own. */
export interface TestProgram {
  readonly model: ScriptedMessagesServer
  /** Working folder, configuration folder and session folder in one. */
  readonly folder: string
  readonly env: Record<string, string | undefined>
  start(prompt: string, options?: Partial<QueryOptions>): Query
  /** Reads a query to its end. */
  ask(prompt: string, options?: Partial<QueryOptions>): Promise<Answer>
  close(): Promise<void>
}

export interface Answer {
  messages: SdkMessage[]
  result: SdkResultMessage
}

export async function startTestProgram(...script: Script): Promise<TestProgram> {
  const model = await startScriptedMessagesServer(...script)
  const folder = mkdtempSync(join(tmpdir(), 'agent-program-'))
  const program = await agentProgramPath()
  const env = {
    PATH: process.env.PATH,
    HOME: folder,
    CLAUDE_CONFIG_DIR: folder,
    DRELLIS_SESSION_DIR: folder,
    DRELLIS_CONFIG_DIR: folder,
    ANTHROPIC_BASE_URL: model.url,
    ANTHROPIC_API_KEY: 'test-key-of-the-agent',
  }
  const start: TestProgram['start'] = (prompt, options) =>
    query({
      prompt,
      // The parts of the thinking setting belong together, which a partial type cannot say.
      options: { pathToClaudeCodeExecutable: program, env, cwd: folder, model: 'm', ...options } as QueryOptions,
    })
  return {
    model,
    folder,
    env,
    start,
    ask: async (prompt, options) => readAnswer(start(prompt, options)),
    async close() {
      await model.close()
      rmSync(folder, { recursive: true, force: true })
    },
  }
}

export async function readAnswer(running: AsyncIterable<SdkMessage>): Promise<Answer> {
  const messages: SdkMessage[] = []
  for await (const message of running) messages.push(message)
  const result = messages.at(-1)
  if (result?.type !== 'result') throw new Error(`The query ended without a result: ${JSON.stringify(messages.at(-1))}`)
  return { messages, result }
}

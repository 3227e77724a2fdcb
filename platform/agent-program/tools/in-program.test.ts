/*
 * Runs the agent program from end to end against a model whose replies are scripted in advance.
 * Each test queues replies with tool calls, asks a question, and then looks at the requests that
 * the model received, since a tool's result travels in the request after the call. Replies are
 * used in turn, except where `when` picks one by what the request holds.
 */
import { writeFileSync } from 'node:fs'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { startTestProgram, type TestProgram } from '../testing/test-program'

const PRESET = { type: 'preset', preset: 'claude_code' } as const

/** The results that the model got in the latest request, in order. */
function results({ model }: TestProgram): string[] {
  // The contents are turned into JSON, so expected texts have quotes around them and line breaks
  // written as \\n.
  const content = model.requests.at(-1)?.body.messages.at(-1)?.content ?? []
  if (typeof content === 'string') return []
  return content.flatMap(block => (block.type === 'tool_result' ? [JSON.stringify(block.content)] : []))
}

it('keeps a sandboxed shell running from one query to the next', async () => {
  // The interval keeps the process alive after its one line of output, so it is still running when
  // the second query asks.
  const server = `node -e 'console.log("listening"); setInterval(() => {}, 1000)'`
  const program = await startTestProgram(
    { tools: [{ name: 'Bash', input: { command: server, run_in_background: true } }] },
    'Started.',
  )
  const filesystem = { allowWrite: [program.folder], denyWrite: [], denyRead: [], allowRead: [] }
  const sandbox = {
    enabled: true,
    failIfUnavailable: false,
    allowUnsandboxedCommands: false,
    autoAllowBashIfSandboxed: true,
    filesystem,
  }
  // Whatever is asked for is denied, so Bash has to get through by autoAllowBashIfSandboxed.
  const options = { tools: PRESET, sandbox, canUseTool: async () => ({ behavior: 'deny' as const, message: 'no' }) }
  const { result } = await program.ask('Start the server.', options)
  // Without an id in the result this becomes an empty text, and the next line fails the test.
  const id = /shell_id: ([\w-]+)/.exec(results(program)[0] ?? '')?.[1] ?? ''
  expect(id).not.toBe('')

  program.model.reply(
    { tools: [{ name: 'TaskOutput', input: { task_id: id } }] },
    { tools: [{ name: 'KillShell', input: { shell_id: id } }] },
    'Ended.',
  )
  // Resuming the session makes this a later query of the same conversation. KillShell is listed
  // because canUseTool would deny it.
  const allowed = { ...options, resume: result.session_id, allowedTools: ['KillShell'] }
  await program.ask('Stop it.', allowed)
  const texts = program.model.requests.map(request => JSON.stringify(request.body.messages.at(-1)))
  // The last request but one carries the result of TaskOutput, the last one that of KillShell.
  expect(texts.at(-2)).toContain('Status: running\\nlistening')
  expect(texts.at(-1)).toContain(`Ended ${id}`)
  await program.close()
})

it('reads web pages side by side', async () => {
  const waiting: ServerResponse[] = []
  const site = createServer((_request, response) => {
    // No page is answered until two requests are waiting, so fetching one after the other would
    // get stuck on the first.
    if (waiting.push(response) === 2) for (const page of waiting) page.end('A page')
  })
  // Port 0 lets the system choose a free port, which is read back for the address.
  await new Promise<void>(resolve => site.listen(0, '127.0.0.1', resolve))
  const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}`
  const call = { name: 'WebFetch', input: { url } }
  const program = await startTestProgram({ tools: [call, call] }, 'Read.')
  await program.ask('Read both.', { tools: PRESET, allowedTools: ['WebFetch'] })
  expect(results(program)).toEqual(['"A page"', '"A page"'])
  await program.close()
  site.close()
})

it('searches only what may be read, on the web with the endpoint, and in subagents', async () => {
  const page = { type: 'web_search_result', url: 'https://a.example', title: 'A' }
  const isSubagent = (text: string) => text.includes('Look for gold')
  const program = await startTestProgram(
    {
      tools: [
        { name: 'Grep', input: { pattern: 'gold' } },
        { name: 'WebSearch', input: { query: 'gold price' } },
        { name: 'Task', input: { description: 'Look', prompt: 'Look for gold' } },
      ],
    },
    { when: ({ lastText }) => isSubagent(lastText), text: 'There is none.' },
    {
      // The web search asks the same model, and its request is told apart by the search tool that
      // it offers.
      when: ({ body }) => JSON.stringify(body.tools ?? []).includes('web_search_20250305'),
      blocks: [{ type: 'web_search_tool_result', tool_use_id: 'srvtoolu_1', content: [page] }],
      text: 'It is high.',
    },
    'Done.',
  )
  for (const name of ['open.txt', 'closed.txt']) writeFileSync(join(program.folder, name), 'gold')
  await program.ask('Find gold.', {
    tools: PRESET,
    canUseTool: async (_name, updatedInput) => ({ behavior: 'allow', updatedInput }),
    // Both files contain "gold", so closed.txt can be absent from the result only because of this
    // filter.
    readableFiles: async paths => paths.filter(path => path.endsWith('open.txt')),
  })
  const [grep, search, task] = results(program)
  expect(grep).toContain('open.txt')
  expect(grep).not.toContain('closed.txt')
  expect(search).toContain('It is high.\\n\\nSources:\\n- A: https://a.example')
  expect(task).toContain('There is none.')
  await program.close()
})

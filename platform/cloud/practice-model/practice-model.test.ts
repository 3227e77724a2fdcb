/*
 * Feeds `chooseReply` message histories and tool lists and checks what it picks: text, tool calls,
 * a failure status or forced JSON. One helper wraps the request with default tools, another puts
 * the program's own blocks around the words, so the matching has to see past a reminder that
 * itself speaks of searching, writing files and running commands. The longer cases append each
 * answer and a tool result to the same history, because the current step is counted from the
 * messages that follow the beginning of the turn.
 */
import { expect, it } from 'vitest'
import { type MessagesRequestBody, ScriptedRequest } from '../../agent-program/testing/scripted-request'
import type { ApiMessage, ApiTool } from '../../agent-sdk/messages-api'
import { chooseReply } from './choose-reply'

/**
 * The schema declares `_intent`, and the file-writing case below expects that field to be filled
 * in the call.
 */
const offer = (name: string): ApiTool => ({ name, input_schema: { type: 'object', properties: { _intent: {} } } })
const tools = ['Write', 'Bash', 'TodoWrite', 'mcp__session__ask_user', 'mcp__workspace__app_link-list'].map(offer)

/**
 * `body` is spread last, so a test's own `messages`, `tools` or `tool_choice` replace the
 * defaults.
 */
const reply = (body: Partial<MessagesRequestBody>) =>
  chooseReply(new ScriptedRequest({ model: 'm', messages: [], tools, ...body }, {}, ''), '/data/settings.json')

/** A message as the program sends it: with its own blocks around the user's words. */
const say = (words: string): ApiMessage => ({
  role: 'user',
  content: `**USER'S DATE AND TIME: Monday** - ALWAYS use this.\n\n<session_state>\npermissionMode: ask\nplansFolderPath: /plans\n</session_state>\n\n<working_directory>/work/notes</working_directory>\n\n${words}\n\n<system-reminder>官方 web_search 默认可用，可以写文件、运行命令。</system-reminder>`,
})

// Expected values are partial: `toMatchObject` ignores further fields, so a row names only what
// distinguishes its answer.
it.each([
  ['你好', { text: expect.stringContaining('/data/settings.json') }],
  [
    '写一个文件',
    { tools: [{ name: 'Write', input: { file_path: '/work/notes/练习笔记.md', _intent: '练习：写一份笔记' } }] },
  ],
  ['把文件写到 ~/letter.md，谢谢', { tools: [{ input: { file_path: '~/letter.md' } }] }],
  ['运行命令 `git status`', { tools: [{ name: 'Bash', input: { command: 'git status' } }] }],
  ['问我一个问题', { tools: [{ name: 'mcp__session__ask_user' }] }],
  ['做一个计划', { tools: [{ name: 'Write', input: { file_path: '/plans/练习计划.md' } }] }],
  ['计划已批准，请执行。', { tools: [{ name: 'TodoWrite' }] }],
  ['使用技能', { text: expect.stringContaining('还没有技能') }],
  ['你是谁', { text: expect.stringContaining('还没有角色设定') }],
  ['报个错', { status: 400 }],
  ['看看排版', { text: expect.stringContaining('```mermaid') }],
  ['运行工作流', { text: expect.stringContaining('应用商店') }],
  [
    '<workspace_workflow_result workflowRunId="r" status="failed">\n"error": "超时"\n</workspace_workflow_result>\n\n请说明失败步骤',
    { text: expect.stringContaining('工作流没有成功：超时') },
  ],
  ['[app:link-list|name=网页链接清单] 请先问我', { tools: [{ name: 'mcp__workspace__app_link-list' }] }],
  ['天气怎么样', { text: expect.stringContaining('练习模型') }],
])('to “%s” it answers what fits', (words, expected) => {
  expect(reply({ messages: [say(words)] })).toMatchObject(expected)
})

it('answers the newest of several messages that had no answer', () => {
  // Both messages become text blocks of one user message. Only the text from the last date line on
  // counts as the user's words, so the first request must not influence the choice.
  const content = [say('慢慢说'), say('写一个文件')].map(message => ({
    type: 'text' as const,
    text: String(message.content),
  }))
  expect(reply({ messages: [{ role: 'user', content }] })).toMatchObject({ tools: [{ name: 'Write' }] })
})

it('works through a list step by step and comes to an end', () => {
  const messages = [say('列一个待办清单')]
  // The bound keeps a reply that calls tools forever from hanging the test; the length check
  // afterwards would then fail.
  for (let step = 0; step < 10; step++) {
    const answer = reply({ messages })
    if (!('tools' in answer) || !answer.tools) break
    // A user message that holds only tool results has no words, so it doesn't begin a new turn and
    // the step count goes on.
    messages.push(
      { role: 'assistant', content: answer.tools.map(call => ({ type: 'tool_use', id: 't', ...call })) },
      { role: 'user', content: [{ type: 'tool_result', tool_use_id: 't', content: 'ok' }] },
    )
  }
  // One request plus two messages for each of four tool steps: 1 + 4 × 2 = 9. The fifth reply is
  // text and ends the loop.
  expect(messages).toHaveLength(9)
  expect(reply({ messages })).toEqual({ text: '清单上的三步都完成了。' })
})

it('leaves a file that it does not know, and presents its own under the next name', () => {
  const messages = [say('写一个文件')]
  const taken = { content: 'The file exists. Read it first; otherwise take another name.', is_error: true }
  // The order matters: each result is pushed before the next reply is asked for, so the refusal
  // leads to the second name and the success to the presentation.
  const paths = [taken, { content: 'Created' }, { content: 'ok' }].map(result => {
    const answer = reply({ messages, tools: [...tools, offer('present_files')] })
    // The default is evaluated only when there is no first call, and then fails the test at once.
    const [call = expect.fail('No call')] = ('tools' in answer && answer.tools) || []
    messages.push({ role: 'assistant', content: [{ type: 'tool_use', id: 't', ...call }] })
    messages.push({ role: 'user', content: [{ type: 'tool_result', tool_use_id: 't', ...result }] })
    // A write carries `file_path`, the presentation carries `paths`, so the last entry expected is
    // an array.
    return call.input.file_path ?? call.input.paths
  })
  expect(paths).toEqual(['/work/notes/练习笔记.md', '/work/notes/练习笔记 2.md', ['/work/notes/练习笔记 2.md']])
  expect(reply({ messages })).toMatchObject({ text: '文件写好了：`/work/notes/练习笔记 2.md`' })
})

it('says so when a tool is refused or missing', () => {
  const refused: ApiMessage[] = [
    say('运行一条命令'),
    { role: 'assistant', content: [{ type: 'tool_use', id: 't', name: 'Bash', input: {} }] },
    { role: 'user', content: [{ type: 'tool_result', tool_use_id: 't', content: 'User denied', is_error: true }] },
  ]
  expect(reply({ messages: refused })).toMatchObject({ text: expect.stringMatching(/没有成功[\s\S]*User denied/) })
  // `Read` alone is offered, so no command can be called.
  const missing = reply({ messages: [say('运行一条命令')], tools: [offer('Read')] })
  expect(missing).toMatchObject({ text: expect.stringContaining('没有给我需要的工具') })
})

it('gives titles, summaries and values of a wanted form', () => {
  const ask = (content: string) => reply({ tools: [], messages: [{ role: 'user', content }] })
  // The title ends at the first punctuation mark, so the part after the comma is dropped.
  expect(ask('Reply with ONLY a short descriptive title.\n\nUser: 写一份春茶文案，要短。\n\nTopic:')).toEqual({
    text: '写一份春茶文案',
  })
  // Only lines starting with `User:` are quoted; the assistant's 42 stays out.
  expect(ask('Summarize this conversation concisely.\n\nUser: 卖了多少？\n\nAssistant: 42')).toEqual({
    text: '用户在这次对话里说过：\n- 卖了多少？',
  })
  expect(ask('请提炼稳定记忆。如果没有，只输出：NO_MEMORY')).toEqual({ text: 'NO_MEMORY' })
  // `kind` takes the first of its enum and `count` its minimum of 3. `rest` is not required and
  // therefore left out.
  const properties = { kind: { enum: ['a', 'b'] }, count: { type: 'integer', minimum: 3 }, rest: { type: 'string' } }
  const input_schema = { type: 'object', required: ['kind', 'count'], properties }
  const forced = reply({ tools: [{ name: 'answer', input_schema }], tool_choice: { type: 'tool', name: 'answer' } })
  expect(forced).toEqual({ json: { kind: 'a', count: 3 } })
})

/*
 * Tests the shared adapter base through a small subclass that opens its protected helpers. The
 * cases cover shell commands shown as tool calls, reasons for declined calls, and the naming of
 * source tools.
 */
import { expect, it } from 'vitest'
import { BaseEventAdapter } from './base-event-adapter'

/** Stands for the adapter of an agent program that reports plain shell commands. */
class ShellEventAdapter extends BaseEventAdapter {
  protected override onTurnStart(): void {}

  /**
   * Follows the order of a real call: classify, gather the output in pieces, then build the start
   * and the result. Taking the output also removes it.
   */
  runCommand(id: string, command: string, ...output: string[]) {
    const read = this.classifyReadCommand(id, command)
    for (const piece of output) this.accumulateOutput(id, piece)
    const start = read ? this.createReadToolStart(id, read) : this.createToolStart(id, 'Bash', { command })
    return [start, this.createToolResult(id, start.toolName, this.consumeOutput(id) ?? '', false)]
  }

  toolName = (server: string, tool: string) => this.buildMcpToolName(server, tool)
}

it('shows a command that reads a file as a Read call', () => {
  const adapter = new ShellEventAdapter('test')
  adapter.startTurn('turn-1')
  const command = "sed -n '10,20p' a.ts"
  expect(adapter.runCommand('c1', command, 'line 10\n', 'line 11\n')).toMatchObject([
    {
      toolName: 'Read',
      input: { file_path: 'a.ts', offset: 10, limit: 11, _command: command },
      displayName: 'Read File',
      turnId: 'turn-1',
    },
    { toolName: 'Read', result: 'line 10\nline 11\n', turnId: 'turn-1' },
  ])
  expect(adapter.runCommand('c2', 'make')[0]).toMatchObject({ toolName: 'Bash', input: { command: 'make' } })
})

it('gives the reason of a declined call once, and forgets it with the turn', () => {
  const adapter = new ShellEventAdapter('test')
  adapter.setBlockReason('a', 'no')
  // Nothing is stored under `x`, so the second key answers; that removes the reason, and the next
  // call finds none.
  expect([adapter.consumeBlockReason('x', 'a'), adapter.consumeBlockReason('a')]).toEqual(['no', undefined])
  adapter.setBlockReason('a', 'no')
  adapter.startTurn()
  expect(adapter.consumeBlockReason('a')).toBeUndefined()
})

it('names the tools of sources by their source', () => {
  const adapter = new ShellEventAdapter('test')
  expect(adapter.toolName('sources', 'github__search')).toBe('mcp__github__search')
  expect(adapter.toolName('session', 'call_llm')).toBe('mcp__session__call_llm')
})

import type { ApiTool } from '../../agent-sdk/messages-api'
import type { PracticeAnswer } from './practice-reply'
import type { CurrentTurn, ToolResult } from './request-words'

export interface Turn extends CurrentTurn {
  tools: readonly ApiTool[]
  system: string
}

export const REMINDER = '（我是内置的练习模型，没有智能。说“你好”可以看到我会做什么，以及怎样接入真实的模型。）'

export const offers = ({ tools }: Turn, name: RegExp): boolean => tools.some(tool => name.test(tool.name))

/** Calls a tool at the first step and tells afterwards what came of it. */
export function callTool(
  turn: Turn,
  name: RegExp,
  input: Record<string, unknown>,
  before: string,
  purpose: string,
): PracticeAnswer {
  if (turn.step > 0) return { text: outcome(turn) }
  const tool = turn.tools.find(offered => name.test(offered.name))
  if (!tool) return { text: `这次对话没有给我需要的工具，所以做不到。\n\n${REMINDER}` }
  return { text: before, tools: [{ name: tool.name, input: { ...purposeFields(tool, purpose), ...input } }] }
}

/** Some tools ask what a call is for. */
export const purposeFields = ({ input_schema: { properties } }: ApiTool, purpose: string): Record<string, string> =>
  typeof properties === 'object' && properties !== null && '_intent' in properties
    ? { _displayName: purpose, _intent: `练习：${purpose}` }
    : {}

const isNameTaken = (results: readonly ToolResult[]): boolean =>
  results.some(({ isError, text }) => isError && text.includes('take another name'))

/** A file that the conversation doesn't know stays as it is: the next number is tried. The turn comes without those tries. */
export function withFreeName<Any extends CurrentTurn>(turn: Any, path: string): { turn: Any; path: string } {
  const steps = turn.steps.filter(results => !isNameTaken(results))
  const tries = turn.steps.length - steps.length
  return {
    turn: { ...turn, steps, step: turn.step - tries, results: steps.at(-1) ?? [] },
    path: tries > 0 ? path.replace(/(\.\w+)?$/, ending => ` ${tries + 1}${ending}`) : path,
  }
}

export const hasWorked = ({ step, results }: Turn): boolean =>
  step > 0 && results.length > 0 && !results.some(({ isError }) => isError)

export function outcome({ results }: Turn): string {
  const said = results.map(({ text }) => text.trim().slice(0, 1_500)).join('\n') || '（没有输出）'
  const intro = results.some(({ isError }) => isError) ? '没有成功。工具是这样说的：' : '完成了。工具的回复是：'
  return `${intro}\n\n\`\`\`text\n${said.replaceAll('```', "'''")}\n\`\`\``
}

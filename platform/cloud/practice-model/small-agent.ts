import { callTool, hasWorked, type Turn } from './call-tool'
import type { PracticeAnswer } from './practice-reply'

const NAME = '练习短文助手'
const DESCRIPTION = '按给定的主题和语气写一段短文。'

/** The words of the agent library's button, or the user's own. */
export const asksForAgent = ({ words }: Turn): boolean => /Create a new runnable agent|^创建(一个)?智能体/.test(words)

/** The program's prompts for changing and running an agent hold words that would start other skills. */
export const speaksOfAgent = ({ words }: Turn): boolean => /帮助我(修改|改进)这个智能体|\[agent:[\w-]+\]/.test(words)

export const tellOfAgent = (): PracticeAnswer => ({
  text: '我收到了关于这个智能体的请求。真实的模型会照着去运行或修改它，练习模型只能做到这里。',
})

/** An agent with one parameter of each common kind: a required text, a choice and a switch. */
export function createAgent(turn: Turn): PracticeAnswer {
  if (hasWorked(turn)) return { text: `智能体“${NAME}”创建好了，可以在“能力中心”的“智能体库”里运行它。` }
  const manifest = {
    schemaVersion: 1,
    // A second one must not be refused as the first.
    slug: `practice-writer-${Date.now().toString(36)}`,
    name: NAME,
    description: DESCRIPTION,
    runtime: { type: 'llm', entrypoint: 'SKILL.md' },
    inputSchema: {
      type: 'object',
      properties: {
        topic: { type: 'string', description: '短文的主题' },
        tone: { type: 'string', enum: ['正式', '轻松'], default: '轻松' },
        withTitle: { type: 'boolean', title: '加上标题' },
      },
      required: ['topic'],
    },
  }
  const skill = `---\nname: ${NAME}\ndescription: ${DESCRIPTION}\n---\n\n# ${NAME}\n\n围绕主题，用指定的语气写一段两百字以内的短文。\n`
  return callTool(turn, /runnable_agent_create$/, { manifest, skill }, '好的，我创建一个小智能体。', '创建智能体')
}

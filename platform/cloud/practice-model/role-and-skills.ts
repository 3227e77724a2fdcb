import { cutText } from '../../../common/cut-text'
import type { Turn } from './call-tool'
import type { PracticeAnswer } from './practice-reply'

/** They come with the program, so they are not what a partner has learned. */
const BUILT_IN_SKILLS = ['modify-agent', 'persist-agent', 'run-agent']
const QUOTED_LENGTH = 160

/** Quotes the beginning of the role prompt that the model was given. */
export function tellRole(systemPrompt: string): PracticeAnswer {
  const role = /<digital_human_role_prompt[^>\n]*>\n([\s\S]*?)\n<\/digital_human_role_prompt>/.exec(systemPrompt)?.[1]
  if (!role) return { text: '我还没有角色设定。您可以在角色设置里写一份。' }
  const beginning = cutText(role, QUOTED_LENGTH)
  return {
    text: `我的角色设定是这样开头的：\n\n> ${beginning.replaceAll('\n', '\n> ')}${beginning === role ? '' : '…'}`,
  }
}

const isPartnerSkill = (slug: string): boolean => slug !== '' && !BUILT_IN_SKILLS.includes(slug)

/** The skill that the user picked with "/". */
export const chosenSkill = ({ context }: Turn): string | undefined =>
  /^The user explicitly selected: (.+)\.$/m.exec(context)?.[1]?.split(', ').find(isPartnerSkill)

/** Loads the chosen skill, or else the partner's first, and names it. */
export function useSkill(turn: Turn): PracticeAnswer {
  const [result] = turn.results
  if (result?.isError) return { text: `技能没有加载成功：${result.text}` }
  if (result) {
    const field = (key: string) => new RegExp(`^${key}: *["']?([^"'\\r\\n]+)`, 'm').exec(result.text)?.[1]
    return { text: `我加载了技能“${field('name_zh') ?? field('name')}”。真实的模型会照着它的说明去做。` }
  }
  const listed = turn.tools.find(({ name }) => name === 'Skill')?.description ?? ''
  const offered = [...listed.matchAll(/^- [\w-]+:([\w.-]+): /gm)].map(([, slug = '']) => slug)
  const skill = chosenSkill(turn) ?? offered.find(isPartnerSkill)
  if (!skill) return { text: '这位数字伙伴还没有技能。您可以在角色设置里添加，或者从技能市场安装。' }
  return { text: '好的，我先读一读这个技能。', tools: [{ name: 'Skill', input: { skill } }] }
}

import { parse } from 'yaml'
import { z } from 'zod'

const FrontMatter = z.object({ name: z.string(), name_zh: z.string(), description: z.string() })

/** What a skill says about itself at the beginning of its SKILL.md. */
export function splitSkill(text: string): { name: string; nameZh: string; description: string } {
  const [, frontMatter = ''] = /^---\n([\s\S]*?)\n---\n/.exec(text) ?? []
  const { name, name_zh: nameZh, description } = FrontMatter.parse(parse(frontMatter))
  return { name, nameZh, description }
}

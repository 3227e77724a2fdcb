/*
 * Finds a skill by name among those of the context and answers with its folder and the text of its
 * `SKILL.md`. The file is read at each call, and a failed read fails the call.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from 'zod'
import { defineTool } from './define-tool'

export const skillTool = defineTool({
  name: 'Skill',
  description: `Loads a skill: tested instructions for a certain kind of task.

- When a skill fits the task, load it before anything else and follow it.
- The answer holds the instructions and the skill's folder. Paths in the instructions count from that folder.
- Use only the skills of this list.`,
  input: z.object({ skill: z.string().describe('The name as it stands in the list') }),
  isReadOnly: true,
  async run({ skill: wanted }, { skills }) {
    const name = wanted.trim()
    // A full name anywhere in the list wins over a slug. When two plugins share a slug, the first
    // in the list is taken.
    const skill = skills.find(({ qualifiedName }) => qualifiedName === name) ?? skills.find(({ slug }) => slug === name)
    if (!skill) {
      const names = skills.map(({ qualifiedName }) => qualifiedName).join(', ')
      throw new Error(`There is no skill "${name}". The skills are: ${names || '(none)'}`)
    }
    const instructions = await readFile(join(skill.folder, 'SKILL.md'), 'utf8')
    return { content: `Skill: ${skill.qualifiedName}\nFolder: ${skill.folder}\n\n${instructions}` }
  },
})

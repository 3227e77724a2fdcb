/*
 * Puts the parts of a package through the same kind of checks that would refuse them during
 * installation, and rejects at the first one that fails. Agents come first, then schedules, then
 * skill folders, whose text has to be read from disk. Agent and schedule failures are thrown again
 * with the part's name in front, so the user can tell which part is meant.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { TemplateScheduleEntry } from '../../common/digital-humans/role-template'
import { errorText } from '../../common/error-text'
import { assertValid } from '../../common/partners/agent-validation'
import { isSkillFileName } from '../config/skills/filesystem-skill-store'
import { SKILL_FILE_NAME } from '../config/skills/skill-file'
import { assertLoadableSkill, unloadableSkill } from '../config/skills/skill-refusal'
import { normalizeCreateInput } from '../workflows/schedules/scheduled-task-input'
import { listFolder } from './folders'
import type { PackagedAgent } from './package-reader'
import { toTaskInput } from './template-schedules'

interface PackagedSkillFolder {
  slug: string
  sourceDir: string
}

/**
 * Fails with what would stop the installation later on. The package is looked at before its partner is made, and that
 * partner could never be completed.
 */
export async function assertInstallable(
  agents: readonly PackagedAgent[],
  schedules: readonly TemplateScheduleEntry[],
  skills: readonly PackagedSkillFolder[],
): Promise<void> {
  for (const { slug, manifest, skill } of agents) {
    naming(`智能体 ${slug}`, () => assertValid(manifest, skill))
  }
  for (const schedule of schedules) {
    // Only a throw counts here, so the result is dropped. No partner code is passed to this
    // function, so a fixed one fills the field.
    naming(`定时任务“${schedule.name}”`, () => normalizeCreateInput({ ...toTaskInput(schedule), wkpCode: 'new' }))
  }
  for (const skill of skills) await assertPackagedSkillLoads(skill)
}

/**
 * The check has to be synchronous: a promise would not be awaited, and its rejection would miss
 * the catch.
 */
function naming(subject: string, check: () => void): void {
  try {
    check()
  } catch (cause) {
    throw new Error(`模板里的${subject}无法使用：${errorText(cause)}`, { cause })
  }
}

/** The store would name the skill by its temporary path. */
async function assertPackagedSkillLoads({ slug, sourceDir }: PackagedSkillFolder): Promise<void> {
  const candidates = (await listFolder(sourceDir)).filter(entry => entry.isFile() && isSkillFileName(entry.name))
  // The exact spelling wins over the others that count as a skill file.
  const file = candidates.find(({ name }) => name === SKILL_FILE_NAME) ?? candidates[0]
  if (!file) throw unloadableSkill(slug, '技能的根目录里没有 SKILL.md')
  assertLoadableSkill(await readFile(join(sourceDir, file.name), 'utf8'), slug)
}

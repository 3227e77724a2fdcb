/*
 * Checks a skill's `SKILL.md` in three parts: the folder name, the front matter and the text after
 * it. One entry point finds and reads the file of an existing skill, the other takes the text
 * directly, and both apply the same rules. The parts are checked separately and then combined, so
 * a bad name doesn't hide an empty body.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { splitFrontMatter } from '../../../platform/front-matter'
import { SkillMetadataSchema } from '../schemas/skill-schema'
import type { ValidationResult } from '../schemas/validation-result'
import { loadSkillBySlug } from '../skills/merged-skills'
import { checkDocument, combineResults, messageOf, singleError, ValidationReport } from './validation-report'

export function validateSkill(workspaceRootPath: string, slug: string): ValidationResult {
  const skill = loadSkillBySlug(workspaceRootPath, slug)
  if (!skill) return singleError(`skills/${slug}`, `Skill folder '${slug}' does not exist`)
  // The file is read from the folder of the loaded skill, while the label below is built from the
  // slug alone.
  const path = join(skill.path, 'SKILL.md')
  const file = `skills/${slug}/SKILL.md`
  if (!existsSync(path)) {
    return singleError(file, 'SKILL.md not found', 'Create a SKILL.md file with YAML frontmatter')
  }
  let text: string
  try {
    text = readFileSync(path, 'utf8')
  } catch (error) {
    return singleError(file, `Cannot read file: ${messageOf(error)}`)
  }
  return validateSkillContent(text, slug)
}

export function validateSkillContent(markdown: string, slug: string): ValidationResult {
  const file = `skills/${slug}/SKILL.md`
  // If the front matter can't be split off, the error replaces the whole result: neither the slug
  // nor the body is reported on then.
  try {
    const { frontMatter, body } = splitFrontMatter(markdown)
    // The empty function means that the schema is the only check on the metadata.
    const metadata = checkDocument(frontMatter, SkillMetadataSchema, file, () => {})
    return combineResults([checkSlug(slug), metadata, checkBody(body, file)])
  } catch (error) {
    const report = new ValidationReport(file)
    report.error(
      'frontmatter',
      `Invalid YAML frontmatter: ${messageOf(error)}`,
      'See the bundled skills documentation for the SKILL.md format reference',
    )
    return report.result()
  }
}

function checkSlug(slug: string): ValidationResult {
  const report = new ValidationReport(`skills/${slug}`)
  if (!/^[a-z0-9-]+$/.test(slug)) {
    // The suggested name joins the usable runs of characters: `My Skill_v2` gives `my`, `skill`,
    // `v2` and so `my-skill-v2`. A name without any, such as `___`, matches nothing and falls back
    // to `valid-slug-name`.
    const words = slug.toLowerCase().match(/[a-z0-9]+/g) ?? ['valid', 'slug', 'name']
    report.error('slug', 'Slug must be lowercase alphanumeric with hyphens', `Rename folder to '${words.join('-')}'`)
  }
  return report.result()
}

function checkBody(body: string, file: string): ValidationResult {
  const report = new ValidationReport(file)
  // A body of nothing but white space counts as empty.
  if (!body.trim()) {
    report.error(
      'content',
      'Skill content is empty (nothing after frontmatter)',
      'Add instructions after the frontmatter describing what the skill should do',
    )
  }
  return report.result()
}

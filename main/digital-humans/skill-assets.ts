/*
 * Imports, lists, deletes and selects the skills of a partner on top of the skill port, which does
 * the actual storing. Loaded skills are all brought into one shape and sorted by slug. Import and
 * deletion pass names through the same normalization, so a skill can be deleted by the name it was
 * imported under. Choosing skills for a scope works on any list with slugs and reads nothing.
 */
import { statSync } from 'node:fs'
import { basename, dirname, resolve } from 'node:path'
import type { LoadedSkill } from '../../common/config/skill'
import type { DigitalHumanSkill } from '../../common/digital-humans/builder'
import { skillSlugFromHash, toSkillSlug } from '../../common/digital-humans/skill-slug'
import { uniqueStrings } from '../../common/unique-strings'
import { sha256 } from '../../platform/sha256'
import {
  deleteSkill,
  importSkillFromPath,
  importSkillFromPathAsync,
  loadWorkspaceSkills,
} from '../config/skills/skill-port'

// A partner is named by its workspace code, its workspace id or its folder.

export type DigitalHumanSkillMetadata = Omit<DigitalHumanSkill, 'content'>

export interface SkillImportSource {
  /** A skill folder or its SKILL.md. */
  sourcePath: string
  /**
   * Blank text counts as absent, and the folder's name is used.
   */
  slug?: string
}

export const chineseOrder = new Intl.Collator('zh-CN')

export const listDigitalHumanSkillAssets = (locator: string): DigitalHumanSkill[] =>
  loadWorkspaceSkills(locator)
    .map(toDigitalHumanSkill)
    .sort((a, b) => chineseOrder.compare(a.slug, b.slug))

export const listDigitalHumanSkillAssetMetadata = (locator: string): DigitalHumanSkillMetadata[] =>
  listDigitalHumanSkillAssets(locator).map(({ content, ...metadata }) => metadata)

export const listDigitalHumanSkillSlugs = (locator: string): string[] =>
  listDigitalHumanSkillAssets(locator).map(({ slug }) => slug)

/** Replaces a skill of the same slug. Blocks until its files are copied. */
export const importDigitalHumanSkillAsset = (locator: string, source: SkillImportSource): DigitalHumanSkill =>
  toDigitalHumanSkill(importSkillFromPath(locator, source.sourcePath, resolveImportSlug(source)))

export const importDigitalHumanSkillAssetAsync = async (
  locator: string,
  source: SkillImportSource,
): Promise<DigitalHumanSkill> =>
  toDigitalHumanSkill(await importSkillFromPathAsync(locator, source.sourcePath, resolveImportSlug(source)))

/** Answers the skill as it was, or null when there was none. */
export function deleteDigitalHumanSkillAsset(
  locator: string,
  name: string,
): { slug: string; skill: DigitalHumanSkill | null } {
  const slug = normalizeDigitalHumanSkillSlug(name)
  // Read before the deletion, as the skill could not be loaded afterwards.
  const skill = listDigitalHumanSkillAssets(locator).find(listed => listed.slug === slug) ?? null
  deleteSkill(locator, slug)
  return { slug, skill }
}

/** The skills that a role's tool scope names, in the scope's order. Without a scope there are none. */
export function selectDigitalHumanSkillsForScope<Skill extends { slug: string }>(
  skills: readonly Skill[],
  scopedSlugs: readonly string[] | undefined,
): Skill[] {
  const bySlug = new Map(skills.map(skill => [skill.slug, skill]))
  // A slug that no skill has is dropped, and a repeated one counts once.
  return uniqueStrings(scopedSlugs).flatMap(slug => bySlug.get(slug) ?? [])
}

/**
 * A name that leaves no slug is hashed instead, so the same name gives the same slug each time.
 */
export const normalizeDigitalHumanSkillSlug = (name: string, fallbackSeed = name.trim()): string =>
  toSkillSlug(name.trim()) || skillSlugFromHash(sha256(fallbackSeed))

function resolveImportSlug({ sourcePath, slug }: SkillImportSource): string {
  const source = resolve(sourcePath)
  // The path has to exist, because statSync throws otherwise. A folder that is itself called
  // skill.md is still taken as a folder.
  const isSkillFile = !statSync(source).isDirectory() && basename(source).toLowerCase() === 'skill.md'
  // For reports/Sales/SKILL.md the name is Sales, for reports/Sales it is Sales too.
  const candidate = slug?.trim() || basename(isSkillFile ? dirname(source) : source)
  return normalizeDigitalHumanSkillSlug(candidate)
}

function toDigitalHumanSkill({ slug, metadata, content, path, updatedAt }: LoadedSkill): DigitalHumanSkill {
  const { name, name_zh, description } = metadata
  return { slug, name, ...(name_zh && { name_zh }), description, content, path, updatedAt }
}

/*
 * Installs, removes and switches a partner's skills, keeping two things in step: the skill folders
 * on disk and the list of enabled slugs in the role's tool scope. Every change runs through a
 * queue keyed by the partner code, and inside it the folders are changed first and the role
 * afterwards. A market install unpacks its download and then goes the same way as an import from a
 * folder. Enabled slugs pass through `existingSkills` on reading and on writing, so a slug without
 * a folder drops out.
 */
import { dirname, resolve } from 'node:path'
import type {
  DigitalHumanBuilderSnapshot,
  DigitalHumanSkillSummary,
  MarketSkillInstallInput,
} from '../../common/digital-humans/builder'
import { findSkillFile } from '../config/skills/filesystem-skill-store'
import type { KeyedQueue } from '../content/keyed-queue'
import {
  deleteDigitalHumanSkillAsset,
  importDigitalHumanSkillAssetAsync,
  listDigitalHumanSkillAssets,
  type SkillImportSource,
  selectDigitalHumanSkillsForScope,
} from '../digital-humans/skill-assets'
import { changeRoleToolScope } from '../digital-humans/template-install'
import { type RoleBuilder, toSkillSummary } from './builder'
import { type MarketDownload, withMarketSkill } from './market-skill'
import { requireInput, requirePartnerCode } from './naming'
import { findInstall } from './role-install'
import { assertSkillWithinLimits } from './skill-limits'
import type { RoleSurroundings } from './surroundings'
import { trace } from './trace'

interface SkillChange {
  snapshot: DigitalHumanBuilderSnapshot
  skill: DigitalHumanSkillSummary
}

/** A partner's skills are folders of its own; its role says which of them are on. */
export class PartnerSkills {
  constructor(
    private readonly surroundings: RoleSurroundings,
    private readonly builder: RoleBuilder,
    /** By partner. */
    private readonly changes: KeyedQueue,
  ) {}

  /** Fails when the partner's skills can't be reached. */
  ensureWorkspaceSkillAssets(code: string): void {
    // The list is thrown away; only whether reading it throws matters.
    listDigitalHumanSkillAssets(requirePartnerCode(code))
  }

  listEnabledSkillSlugs(code: string): string[] {
    const wkpCode = requirePartnerCode(code)
    // Without a role or a scope, `undefined` is handed on, and the selection decides what that
    // means.
    return existingSkills(wkpCode, findInstall(this.surroundings, wkpCode)?.policy.roleProfile?.toolScope?.skills)
  }

  /** Answers those that name a skill, and so are on now. */
  async setEnabledSkillSlugs(code: string, slugs: readonly string[]): Promise<string[]> {
    const wkpCode = requirePartnerCode(code)
    // The given list replaces the old one whole. For `['gone', ' pdf ', 'pdf']` with only `pdf`
    // installed, the answer is `['pdf']`.
    return this.changes.run(wkpCode, async () => {
      const enabled = this.changeEnabled(wkpCode, () => slugs)
      if (!enabled) throw new Error('数字伙伴运行环境尚未准备好')
      trace.info('[digital-human:builder] skill-scope-save', { wkpCode, count: enabled.length })
      return enabled
    })
  }

  /** Takes the place of a skill with the same slug, and is on from then. */
  async importSkill(input: SkillImportSource & { wkpCode: string }): Promise<SkillChange> {
    const wkpCode = requirePartnerCode(input.wkpCode)
    const sourcePath = requireInput(input.sourcePath, '缺少 SKILL 来源路径')
    // A partner without a folder is refused before anything is copied.
    this.surroundings.partners.getBusinessWorkspacePath(wkpCode)
    // Copying, enabling and the snapshot share one turn, so the snapshot shows this change and not
    // half of a later one for the same partner.
    return this.changes.run(wkpCode, async () => {
      const startedAt = Date.now()
      // Measured before the copy starts, so a folder that is too large leaves nothing behind. The
      // skill file is looked up first, because the source may be the file or a folder.
      await assertSkillWithinLimits(dirname(findSkillFile(resolve(sourcePath))))
      const skill = await importDigitalHumanSkillAssetAsync(wkpCode, { sourcePath, slug: input.slug })
      // On a repeated import the slug is in the list already; `existingSkills` brings the two down
      // to one.
      const enabled = this.changeEnabled(wkpCode, slugs => [...slugs, skill.slug])
      trace.info('[digital-human:builder] skill-import', {
        wkpCode,
        slug: skill.slug,
        name: skill.name,
        descriptionChars: skill.description.length,
        contentChars: skill.content.length,
        enabledCount: enabled?.length ?? 0,
        durationMs: Date.now() - startedAt,
      })
      return { snapshot: await this.builder.getBuilderSnapshot(wkpCode), skill: toSkillSummary(skill) }
    })
  }

  async installMarketSkill(input: MarketSkillInstallInput): Promise<SkillChange & MarketDownload> {
    const wkpCode = requirePartnerCode(input.wkpCode)
    // The partner gets its runtime only once the download has been accepted. `importSkill` takes
    // its own turn in the queue, so none is taken here, and it is awaited inside the callback
    // because the source is needed until the copy is done.
    return withMarketSkill(input, async (source, download) => {
      this.builder.ensurePartnerRuntime(wkpCode)
      return { ...(await this.importSkill({ wkpCode, ...source })), ...download }
    })
  }

  async deleteSkill(input: { wkpCode: string; slug: string }): Promise<SkillChange & { deleted: boolean }> {
    const wkpCode = requirePartnerCode(input.wkpCode)
    const name = requireInput(input.slug, '缺少 SKILL 标识')
    this.surroundings.partners.getBusinessWorkspacePath(wkpCode)
    return this.changes.run(wkpCode, async () => {
      const { slug, skill } = deleteDigitalHumanSkillAsset(wkpCode, name)
      // Filters by the slug that the deletion answered, which may differ from the name that was
      // passed in.
      this.changeEnabled(wkpCode, slugs => slugs.filter(enabled => enabled !== slug))
      trace.info('[digital-human:builder] skill-delete', { wkpCode, slug, deleted: skill !== null })
      // Deleting a skill that isn't there is no error: the summary is then made up from the given
      // name, and `deleted` is false.
      return {
        snapshot: await this.builder.getBuilderSnapshot(wkpCode),
        skill: skill ? toSkillSummary(skill) : { slug: name, name, description: '' },
        deleted: skill !== null,
      }
    })
  }

  /** Reads the role only now: a prompt may have been saved while files were copied. Nothing without a role. */
  private changeEnabled(wkpCode: string, change: (slugs: string[]) => readonly string[]): string[] | undefined {
    // Call this only within a turn of `changes`. There is no `await` between reading the role and
    // changing it, so no other code of this process can slip in between.
    const install = findInstall(this.surroundings, wkpCode)
    if (!install) return undefined
    const skills = existingSkills(wkpCode, change(install.policy.roleProfile?.toolScope?.skills ?? []))
    // Passes `skills` alone, so that apps, agents and sources in the scope stay as they are.
    changeRoleToolScope(install, { skills })
    return skills
  }
}

/**
 * Brings slugs into line with the folders as they are now, which is why it must be called after a
 * copy or deletion and not before.
 */
const existingSkills = (wkpCode: string, slugs: readonly string[] | undefined): string[] =>
  selectDigitalHumanSkillsForScope(listDigitalHumanSkillAssets(wkpCode), slugs).map(({ slug }) => slug)

/*
 * Shows and changes a partner's role on top of an install that is looked up anew for each call.
 * The public methods first pass the partner's code through `requirePartnerCode`. Those that save
 * make their change and then answer with a full snapshot, and a snapshot goes through
 * `ensurePartnerRuntime`, which makes a draft where there is no role. So reading a snapshot may
 * write, while `getWorkspaceAssets` lists assets without making a role. The class keeps no state
 * besides its surroundings.
 */
import { join } from 'node:path'
import type {
  DigitalHumanBuilderSnapshot,
  DigitalHumanPromptView,
  DigitalHumanSkillSummary,
  DigitalHumanWorkspaceAssets,
} from '../../common/digital-humans/builder'
import { failureReasonCode } from '../../common/failure-reason'
import { isMaterialLibraryOn } from '../../common/partners/material-switch'
import { uniqueStrings } from '../../common/unique-strings'
import {
  normalizePromptAssetContent,
  type PromptKind,
  peekPromptAsset,
  promptContentHash,
} from '../digital-humans/prompt-assets'
import { listDigitalHumanSkillAssets, selectDigitalHumanSkillsForScope } from '../digital-humans/skill-assets'
import { changeRolePrompt, changeRoleToolScope, type RuntimeTemplateInstall } from '../digital-humans/template-install'
import { toRelativeFileList } from './folders'
import { requirePartnerCode } from './naming'
import { findInstall, installDraftRole } from './role-install'
import { toTextList } from './role-profile'
import type { RoleSurroundings } from './surroundings'
import { trace } from './trace'

/**
 * The snapshot is taken anew after the change, not put together from the input.
 */
interface BuilderChange {
  snapshot: DigitalHumanBuilderSnapshot
}

/** Shows and changes a partner's role: its two prompts and the apps that it may call. */
export class RoleBuilder {
  constructor(private readonly surroundings: RoleSurroundings) {}

  /**
   * The partner's role, made if there is none. It runs before every turn and for every card of the partner list, and
   * writes only when something has changed.
   */
  ensurePartnerRuntime(code: string): RuntimeTemplateInstall {
    const wkpCode = requirePartnerCode(code)
    const { partners } = this.surroundings
    const install = findInstall(this.surroundings, wkpCode) ?? this.initialize(wkpCode)
    const profile = partners.get(wkpCode)
    // Until its user chooses among them, the role follows the partner's apps.
    const apps = profile.appScopeConfigured ? [] : partners.resolveCallableAppIds(wkpCode, profile)
    // With no apps the stored scope is left alone. That covers a scope that the user chose, and
    // also a partner whose list has become empty: a role with A1 and A2 then keeps both.
    const current = apps.length > 0 ? changeRoleToolScope(install, { apps }) : install
    // Compares by identity, which works as long as `changeRoleToolScope` hands back the very
    // install it was given when the scope is already right.
    if (current !== install) trace.info('[digital-human:builder] app-scope-defaulted', { wkpCode, count: apps.length })
    return current
  }

  async initializeBuilder(input: { wkpCode: string }): Promise<BuilderChange & { initialized: boolean }> {
    const wkpCode = requirePartnerCode(input.wkpCode)
    // Has to be asked before the snapshot, which makes the missing draft; asked afterwards, the
    // answer would be false even for a new one.
    const initialized = findInstall(this.surroundings, wkpCode) === null
    if (!initialized) trace.info('[digital-human:builder] initialize-skip', { wkpCode, reason: 'already-initialized' })
    return { snapshot: await this.getBuilderSnapshot(wkpCode), initialized }
  }

  async getBuilderSnapshot(code: string): Promise<DigitalHumanBuilderSnapshot> {
    const wkpCode = requirePartnerCode(code)
    const { partners, knowledge } = this.surroundings
    const install = this.ensurePartnerRuntime(wkpCode)
    const { instance, policy } = install
    const { templateRef, apps, agents, sources, skillSlugs, skills, materialLibraryEnabled } = this.listAssets(
      wkpCode,
      install,
    )
    // Decides which entries of `appScopes` are marked `callable`. `appIds` is wider: it also holds
    // apps that only the role names, and these have no entry in `appScopes`.
    const callableAppIds = partners.resolveCallableAppIds(wkpCode)
    const enabledSkills = selectDigitalHumanSkillsForScope(skills, policy.roleProfile?.toolScope?.skills)
    const snapshot: DigitalHumanBuilderSnapshot = {
      wkpCode,
      templateRef,
      runtime: {
        digitalHumanInstanceId: instance.id,
        runtimePolicyRef: instance.runtimePolicyRef,
        runtimeEnvironmentRefs: policy.runtimeEnvironmentRefs ?? {},
        workspaceRoot: policy.workspaceRoot ?? null,
        initialized: true,
      },
      systemPrompt: this.viewPrompt(install, 'system'),
      rolePrompt: this.viewPrompt(install, 'role'),
      assets: {
        appIds: apps,
        callableAppIds,
        appScopes: partners.listWorkspaceAppAccess(wkpCode).map(({ appCode, appName, appVersion, appIcon }) => ({
          appCode,
          appName,
          appVersion,
          icon: appIcon ?? null,
          isExpired: false,
          callable: callableAppIds.includes(appCode),
        })),
        agentSlugs: agents,
        sourceSlugs: sources,
        skillSlugs,
        skills,
        enabledSkillSlugs: enabledSkills.map(({ slug }) => slug),
        knowledgeCount: (await knowledge.listKnowledgeFiles(wkpCode)).sourceCount,
        materialLibraryEnabled,
      },
    }
    // The trace gets lengths and hashes of the prompts, enough to tell two versions apart without
    // writing out their text.
    trace.info('[digital-human:builder] snapshot', {
      wkpCode,
      runtimePolicyRef: instance.runtimePolicyRef,
      systemPromptChars: snapshot.systemPrompt.chars,
      systemPromptHash: snapshot.systemPrompt.hash,
      rolePromptChars: snapshot.rolePrompt.chars,
      rolePromptHash: snapshot.rolePrompt.hash,
      appCount: apps.length,
      agentCount: agents.length,
      skillCount: skills.length,
    })
    return snapshot
  }

  async getWorkspaceAssets(code: string): Promise<DigitalHumanWorkspaceAssets> {
    const wkpCode = requirePartnerCode(code)
    // The install may be null here; `listAssets` then falls back to the role and template kept in
    // the partner's profile.
    const assets = this.listAssets(wkpCode, findInstall(this.surroundings, wkpCode))
    const contentFolder = this.surroundings.partners.getWorkspacePath(wkpCode)
    const documents = await toRelativeFileList(join(contentFolder, 'knowledge/official'))
    return { wkpCode, ...assets, knowledgeFiles: documents.map(({ relativePath }) => relativePath) }
  }

  /**
   * `kind` picks the file name, the trace event and the policy field together: `role` stands for
   * `role.md`, `role-prompt-save` and `rolePromptRef`. A partner without a role gets an error, not
   * a draft, and the error is traced before it is thrown on.
   */
  async savePrompt(kind: PromptKind, input: { wkpCode: string; content?: string }): Promise<BuilderChange> {
    const wkpCode = requirePartnerCode(input.wkpCode)
    // Normalized before it is measured, so that the traced length and hash belong to the text
    // handed on for saving: `a\r\nb\n\n` becomes `a\nb` and counts 3. Missing content is taken as
    // empty text.
    const text = normalizePromptAssetContent(input.content ?? '')
    const details = { wkpCode, asset: `${kind}.md`, chars: text.length, hash: promptContentHash(text) }
    try {
      const install = findInstall(this.surroundings, wkpCode)
      if (!install) throw new Error(`当前数字人缺少运行时 ${kind}.md，无法保存`)
      const { policy } = changeRolePrompt(this.surroundings.files, install, kind, text)
      trace.info(`[digital-human:builder] ${kind}-prompt-save`, { ...details, ref: policy[`${kind}PromptRef`] })
    } catch (error) {
      const reasonCode = failureReasonCode(error)
      trace.warn(`[digital-human:builder] ${kind}-prompt-save-fail`, { ...details, reasonCode })
      throw error
    }
    // Stands outside the `try`, so that a snapshot that fails is not traced as a failed save.
    return { snapshot: await this.getBuilderSnapshot(wkpCode) }
  }

  async saveAppScope(input: { wkpCode: string; appIds?: string[] }): Promise<BuilderChange> {
    const wkpCode = requirePartnerCode(input.wkpCode)
    const { partners } = this.surroundings
    const requested = toTextList(input.appIds)
    // The partner's setting comes first because it answers with the ids that it accepted, and the
    // role gets just those.
    const apps = partners.setEnabledAppIds(wkpCode, requested).enabledAppIds
    const install = findInstall(this.surroundings, wkpCode)
    // Runs for an empty list as well. `ensurePartnerRuntime` leaves the scope alone in that case,
    // so without this call a user who deselects the last app would leave it in the role.
    if (install) changeRoleToolScope(install, { apps })
    const snapshot = await this.getBuilderSnapshot(wkpCode)
    trace.info('[digital-human:builder] app-scope-save', {
      wkpCode,
      availableCount: snapshot.assets.appScopes.length,
      callableCount: apps.length,
      rejectedCount: requested.length - apps.length,
      scopeHash: promptContentHash(apps.join('\n')),
    })
    return { snapshot }
  }

  private initialize(wkpCode: string): RuntimeTemplateInstall {
    trace.info('[digital-human:builder] auto-initialize-missing-runtime', { wkpCode })
    installDraftRole(this.surroundings, wkpCode)
    // Looks the install up again, so that a draft that was not properly stored ends in an error
    // here and not later in a caller.
    const install = findInstall(this.surroundings, wkpCode)
    if (!install) throw new Error('数字伙伴运行环境初始化失败，请检查它的本地目录')
    return install
  }

  private listAssets(
    wkpCode: string,
    install: RuntimeTemplateInstall | null,
  ): Omit<DigitalHumanWorkspaceAssets, 'wkpCode' | 'knowledgeFiles'> {
    const { partners } = this.surroundings
    const profile = partners.get(wkpCode)
    // An installed role wins over the one in the profile. Both may be missing, and then the role
    // adds nothing to the lists below.
    const role = install?.policy.roleProfile ?? profile.digitalHumanRoleProfile
    const { apps = [], agents = [], sources } = role?.toolScope ?? {}
    const ownApps = partners.listWorkspaceAppAccess(wkpCode).map(({ appCode }) => appCode)
    const skills = listDigitalHumanSkillAssets(wkpCode).map(toSkillSummary)
    return {
      templateRef: install?.policy.templateRef ?? profile.digitalHumanTemplateRef,
      skillSlugs: skills.map(({ slug }) => slug),
      skills,
      apps: uniqueStrings([...ownApps, ...apps, ...profile.enabledAppIds]),
      agents: uniqueStrings([...agents, ...profile.enabledAgentSlugs]),
      sources: uniqueStrings(sources),
      materialLibraryEnabled: isMaterialLibraryOn(role),
    }
  }

  /** A damaged prompt shows as it is, so that its user can save it anew. */
  private viewPrompt({ instance, policy }: RuntimeTemplateInstall, kind: PromptKind): DigitalHumanPromptView {
    // Peeking raises no complaint about a lost or altered file; a lost one shows as empty text.
    // Length and hash follow the text found, while `ref` comes from the policy and may name a file
    // that is gone.
    const content = peekPromptAsset(this.surroundings.files, instance.id, kind)
    const ref = policy[`${kind}PromptRef`] ?? null
    return { ref, content, chars: content.length, hash: promptContentHash(content), editable: true }
  }
}

/**
 * Copies just these fields, since the type alone would let an asset with further ones pass whole
 * into the answer.
 */
export function toSkillSummary(skill: DigitalHumanSkillSummary): DigitalHumanSkillSummary {
  const { slug, name, name_zh, description, updatedAt } = skill
  return { slug, name, name_zh, description, updatedAt }
}

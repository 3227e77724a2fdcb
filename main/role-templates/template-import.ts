/*
 * Installs a loaded template into the partner with the given code, in named steps that run
 * strictly one after another. The template is loaded and the partner's app access checked before
 * the runtime instance is written. Skills, agents, knowledge and schedules follow, all from the
 * same loaded template, whose files must stay until the last step is through. The answer collects
 * the finished steps, what was imported and what the user should be warned of.
 */
import { join } from 'node:path'
import type {
  TemplateImportStep,
  TemplateInstantiationInput,
  TemplateInstantiationResult,
} from '../../common/digital-humans/role-template'
import { DEFAULT_LOCAL_KNOWLEDGE_SOURCE_SLUG } from '../../common/digital-humans/tool-scope'
import { failureReasonCode } from '../../common/failure-reason'
import type { RunnableAgentManifest } from '../../common/partners/runnable-agent'
import { uniqueStrings } from '../../common/unique-strings'
import { importDigitalHumanSkillAssetAsync } from '../digital-humans/skill-assets'
import { timeSlices } from '../store/time-slices'
import { copyWithFolders, inTemporaryFolder, toRelativeFileList } from './folders'
import { registerRuntimeTemplateInstance } from './role-install'
import { toTextList } from './role-profile'
import { assertSkillWithinLimits } from './skill-limits'
import type { RoleSurroundings } from './surroundings'
import { importKnowledge } from './template-knowledge'
import { type LoadedTemplate, loadTemplate } from './template-loader'
import { registerSchedules } from './template-schedules'
import { trace } from './trace'

const APPS_WARNING =
  '本地模板实例化已校验并记录 APP 能力范围；APP 数据复用当前数字伙伴已绑定的应用，不会随 ZIP 重复导入。'

/**
 * Makes the partner what the template describes. A failure keeps the steps before it; since each step replaces by
 * identity, the same template can simply be tried again.
 */
export async function instantiateTemplate(
  surroundings: RoleSurroundings,
  input: TemplateInstantiationInput,
): Promise<TemplateInstantiationResult> {
  const { partners, knowledge } = surroundings
  const { wkpCode, templatePath, templateSource: source, bundlePath } = input
  const steps: TemplateImportStep[] = []
  // A step is recorded only once its work has succeeded. A failure is logged with the step's name
  // and thrown on unchanged, which ends the import. Work may be synchronous, since its throw lands
  // in the same catch.
  async function step<T>(name: string, work: () => T | Promise<T>): Promise<T> {
    try {
      const result = await work()
      steps.push({ name, status: 'done' })
      return result
    } catch (error) {
      trace.warn('[digital-human:template] import-fail', { wkpCode, step: name, reasonCode: failureReasonCode(error) })
      throw error
    }
  }

  // Stands before the try because a failed load removes its own folders. No filter for packed
  // names is given, so the documents are unpacked too; the knowledge step reads their content.
  const loaded = await step('validating-template', () =>
    loadTemplate(templatePath, { source, bundlePath: bundlePath ?? templatePath }),
  )
  try {
    const { roleProfile, manifest, templateRef } = loaded
    // With A1 in the template's app list, A2 in the role's tool scope and A1 again in the input,
    // the partner needs access to two apps, A1 and A2.
    const apps = uniqueStrings([
      ...loaded.apps.map(({ appCode }) => appCode),
      ...(roleProfile.toolScope?.apps ?? []),
      ...toTextList(input.requiredAppCodes),
    ])
    // A copy, so that the loaded template stays unchanged. The later steps then see the same app
    // list that the access check uses.
    const template = { ...loaded, roleProfile: { ...roleProfile, toolScope: { ...roleProfile.toolScope, apps } } }
    const contentFolder = await step('resolving-workspace', () => partners.getWorkspacePath(wkpCode))
    const folder = await step('resolving-business-workspace', () => partners.getBusinessWorkspacePath(wkpCode))
    await step('validating-app-access', () => validateWorkspaceAppAccess(surroundings, wkpCode, apps))
    const { instance } = await step('writing-runtime-instance', () =>
      registerRuntimeTemplateInstance(surroundings, wkpCode, template),
    )
    const skills = await step('importing-skills', () => importSkills(wkpCode, template))
    const agents = await step('importing-agents', () => importAgents(surroundings, wkpCode, contentFolder, template))
    const { compiled, kept } = await step('importing-knowledge', () => importKnowledge(surroundings, wkpCode, template))
    const knowledgeFiles = template.knowledgeFiles.map(({ relativePath }) => relativePath)
    // Without this source the role has no tool to search what it came with.
    if (compiled.length > 0) partners.addEnabledSource(wkpCode, DEFAULT_LOCAL_KNOWLEDGE_SOURCE_SLUG)
    // Runs when the knowledge files are in place. It isn't listed among the steps, but a failure
    // still ends the import.
    await knowledge.refreshKnowledgeIndex(wkpCode)
    const schedules = await step('registering-schedules', () =>
      registerSchedules(surroundings, wkpCode, manifest.id, template.schedules),
    )
    return {
      wkpCode,
      templateRef,
      status: 'ready',
      runtime: {
        digitalHumanInstanceId: instance.id,
        runtimePolicyRef: instance.runtimePolicyRef,
        defaultWorkspaceRoot: instance.defaultWorkspaceRoot ?? folder,
        runtimeEnvironmentRefs: instance.runtimeEnvironmentRefs ?? {},
      },
      steps,
      imported: { apps, agents, schedules, knowledgeFiles, compiledKnowledgeFiles: compiled, skills },
      warnings: [
        ...(apps.length > 0 ? [APPS_WARNING] : []),
        ...(kept.length > 0 ? [`以下资料无法读取正文，已随角色保存，但查询不到：${kept.join('、')}`] : []),
      ],
    }
  } finally {
    // Runs after success and failure alike. The answer names the template's documents by relative
    // path, so it stays usable when the unpacked files are gone.
    await loaded.cleanup()
  }
}

function validateWorkspaceAppAccess({ partners }: RoleSurroundings, wkpCode: string, required: string[]): void {
  const bound = partners.listWorkspaceAppAccess(wkpCode).map(({ appCode }) => appCode)
  // If A1 and A2 are required and only A1 is bound, A2 is left and named in the error. A template
  // without apps passes.
  const missing = required.filter(appCode => !bound.includes(appCode))
  if (missing.length === 0) return
  throw new Error(
    `导入失败：当前数字伙伴缺少模板依赖 APP 权限（未绑定/无权限：${missing.join('、')}）。请先在应用列表为该数字伙伴绑定/开通这些 APP 后再导入。`,
  )
}

/**
 * Goes through the skills one by one, so those before a failing one are already imported. The
 * answer holds the slugs that the import reports, not those it was asked for.
 */
async function importSkills(wkpCode: string, { skills }: LoadedTemplate): Promise<string[]> {
  const slugs: string[] = []
  for (const skill of skills) {
    const take = (sourcePath: string) => importDigitalHumanSkillAssetAsync(wkpCode, { sourcePath, slug: skill.slug })
    // Only a plain skill folder from a folder package takes the detour through a copy.
    const { slug } = await (skill.isUnpacked ? take(skill.sourceDir) : withoutLinks(skill.sourceDir, take))
    slugs.push(slug)
  }
  return slugs
}

/** The store keeps the links of the user's own skills, but these are a stranger's. */
async function withoutLinks<T>(folder: string, use: (copy: string) => Promise<T>): Promise<T> {
  // Checked before the copying, so an oversized folder isn't duplicated first.
  await assertSkillWithinLimits(folder)
  return inTemporaryFolder('korvane-dh-skill-', async copy => {
    // Links are not among the listed files, so they don't reach the copy.
    for (const { sourcePath, relativePath } of await toRelativeFileList(folder)) {
      await copyWithFolders(sourcePath, join(copy, relativePath))
    }
    return use(copy)
  })
}

/** All partners share one catalog of agents, so one that is there already stays as it is. */
async function importAgents(
  { agents, partners }: RoleSurroundings,
  wkpCode: string,
  contentFolder: string,
  template: LoadedTemplate,
): Promise<string[]> {
  const releaseNote = `Imported from digital human template ${template.manifest.id}@${template.manifest.version}`
  const pause = timeSlices()
  for (const { slug, manifest, skill } of template.agents) {
    // The catalog calls below are not awaited, so this is where a long list of agents yields to
    // other work.
    await pause()
    // The catalog checks the manifest.
    const agent = { manifest: manifest as unknown as RunnableAgentManifest, skill, releaseNote }
    if (!agents.getAgent(slug)) agents.createAgent(contentFolder, agent)
    // Also done for an agent the catalog had already, as being in the catalog doesn't enable it
    // for this partner. For the same reason the answer names all agents of the template, not just
    // the created ones.
    partners.addEnabledAgent(wkpCode, slug)
  }
  return template.agents.map(({ slug }) => slug)
}

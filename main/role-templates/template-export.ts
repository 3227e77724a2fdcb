/*
 * Packs a partner's role, prompts, apps, agents, schedules, knowledge and skills into one ZIP that
 * can be installed as a template. The role in force is the starting point, and without one there
 * is no export. Its tool scope is rebuilt from what the partner has now, and manifest, schedules
 * and content lists follow from that. The files are collected in memory order by `ExportFiles` and
 * packed before anything is written to the output path, which the two exported functions choose in
 * different ways.
 */
import { mkdir } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import type {
  DigitalHumanRoleProfile,
  DigitalHumanTemplateManifest,
  RequestedTemplateManifest,
  TemplateAppDependency,
  TemplateContentLists,
  TemplateExportInput,
  TemplateExportResult,
  TemporaryTemplateExportInput,
  TemporaryTemplateExportResult,
} from '../../common/digital-humans/role-template'
import { uniqueStrings } from '../../common/unique-strings'
import { readPromptAsset } from '../digital-humans/prompt-assets'
import type { DigitalHumanRuntimePolicy } from '../digital-humans/runtime-records'
import { listDigitalHumanSkillAssetMetadata } from '../digital-humans/skill-assets'
import { callKnowledgeThread, inKnowledgeLine } from '../knowledge/knowledge-base'
import { writeFileAtomic } from '../store/atomic-write'
import { ExportFiles } from './export-files'
import { toRelativeFileList } from './folders'
import { inHandedFolder } from './handed-folders'
import { readPortableKnowledge } from './knowledge-paths'
import { isZipPath, slugify, toSafeTemplateFileName, toText } from './naming'
import { MANIFEST_FILE, TEMPLATE_KIND } from './package-reader'
import { findInstall } from './role-install'
import { firstText, toTextList } from './role-profile'
import type { RoleSurroundings } from './surroundings'
import { listCompiledKnowledgeFiles, officialFolder } from './template-knowledge'
import { exportSchedules } from './template-schedules'
import { trace } from './trace'

/**
 * Goes into every exported manifest as it stands, whatever the partner has; the real contents are
 * reported in `exported`.
 */
const PARTS = ['system', 'role', 'role-prompt', 'apps', 'agents', 'schedules', 'knowledge', 'skills', 'reports']

export async function exportLocalTemplate(
  surroundings: RoleSurroundings,
  input: TemplateExportInput,
): Promise<TemplateExportResult> {
  const outputPath = toText(input.outputPath)
  // Checked before any asset is read, so a wrong path fails at once.
  if (!isZipPath(outputPath)) throw new Error('导出路径必须是 .zip 文件')
  return exportTemplate(surroundings, input, () => resolve(outputPath))
}

/** For publishing. The caller has the folder removed. */
export const exportTempTemplate = (
  surroundings: RoleSurroundings,
  input: TemporaryTemplateExportInput,
): Promise<TemporaryTemplateExportResult> =>
  inHandedFolder('publish', tempDir =>
    exportTemplate(surroundings, input, ({ name, version }) =>
      join(tempDir, `${toSafeTemplateFileName(`${name}@${version}`)}.zip`),
    ),
  )

/** Packs all that defines the partner, for people whom its user doesn't know. */
async function exportTemplate(
  surroundings: RoleSurroundings,
  { wkpCode, manifest: requested }: TemporaryTemplateExportInput,
  outputPathOf: (manifest: DigitalHumanTemplateManifest) => string,
): Promise<TemplateExportResult> {
  const { partners, files: assets, scheduledTasks } = surroundings
  const startedAt = Date.now()
  // Gives null for a partner that has a folder but no role; without a folder it throws, and the
  // warning below isn't written.
  const install = findInstall(surroundings, wkpCode)
  if (!install) {
    const durationMs = Date.now() - startedAt
    trace.warn('[digital-human:template] export-fail', { wkpCode, reasonCode: 'runtime_policy_missing', durationMs })
    throw new Error('当前数字人缺少 runtime prompt asset，请先初始化构建资产')
  }
  const { instance, policy } = install
  // Trimmed, so that a prompt of blanks counts as empty and the line break added below is the only
  // one at the end.
  const systemPrompt = readPromptAsset(assets, instance.id, 'system').trim()
  const rolePrompt = readPromptAsset(assets, instance.id, 'role').trim()
  const subject = { wkpCode, templateId: policy.templateRef?.id, templateVersion: policy.templateRef?.version }
  trace.info('[digital-human:template] export-start', {
    ...subject,
    hasRuntimePolicy: true,
    systemPromptRef: policy.systemPromptRef,
    rolePromptRef: policy.rolePromptRef,
    systemPromptChars: systemPrompt.length,
    rolePromptChars: rolePrompt.length,
  })
  // A policy can exist without a role profile, and then there is nothing to build the manifest
  // from.
  if (!policy.roleProfile) throw new Error('当前数字伙伴缺少角色配置，无法导出模板')

  const apps = collectAppDependencies(surroundings, wkpCode)
  // All installed skills are packed, including those that are switched off.
  const skills = listDigitalHumanSkillAssetMetadata(wkpCode)
  const { agents = [], sources } = policy.roleProfile.toolScope ?? {}
  // Replaces the stored scope. Every callable app and every packed skill is named, so a skill that
  // was off here is listed as on in the package. Agents come from the role and from the profile
  // together, each slug once.
  const toolScope = {
    apps: apps.map(({ appCode }) => appCode),
    agents: uniqueStrings([...agents, ...partners.get(wkpCode).enabledAgentSlugs]),
    sources: uniqueStrings(sources),
    skills: skills.map(({ slug }) => slug),
  }
  // A copy, so the partner's own policy isn't touched by the export.
  const role = { ...policy.roleProfile, toolScope }
  const manifest = buildExportManifest(requested ?? {}, wkpCode, role, policy)
  const schedules = exportSchedules(scheduledTasks, wkpCode, toolScope.apps)

  const files = new ExportFiles()
  files.addJson(MANIFEST_FILE, manifest)
  files.addJson('role.manifest.json', role)
  // An empty system prompt leaves its file out, whereas `role.md` is added even when it is empty.
  if (systemPrompt) files.add('system.md', `${systemPrompt}\n`)
  files.add('role.md', rolePrompt && `${rolePrompt}\n`)
  files.addJson('apps.json', apps)
  files.addJson('schedules.json', { schedules })
  for (const { slug, path } of skills) await files.addSkill(slug, path)
  // Counts what was really added: agents that no longer exist are missing here, though the scope
  // may still name them.
  const exported: TemplateContentLists = {
    apps: toolScope.apps,
    agents: exportAgents(surroundings, files, toolScope.agents),
    schedules: schedules.map(({ name }) => name),
    ...(await exportKnowledge(files, partners.getWorkspacePath(wkpCode))),
    skills: toolScope.skills,
  }

  // Packing comes first, so a failure while files are gathered or packed creates neither folder
  // nor archive.
  const archive = await files.pack()
  const outputPath = outputPathOf(manifest)
  await mkdir(dirname(outputPath), { recursive: true })
  // Written atomically, so a failed write doesn't leave half an archive under the final name.
  await writeFileAtomic(outputPath, archive)
  trace.info('[digital-human:template] export-complete', {
    ...subject,
    bytes: archive.length,
    counts: Object.fromEntries(Object.entries(exported).map(([name, list]) => [name, list.length])),
    durationMs: Date.now() - startedAt,
  })
  return { wkpCode, outputPath, manifest, bytes: archive.length, exported }
}

function buildExportManifest(
  requested: RequestedTemplateManifest,
  wkpCode: string,
  role: DigitalHumanRoleProfile,
  { templateRef }: DigitalHumanRuntimePolicy,
): DigitalHumanTemplateManifest {
  // The date in UTC, as year, month and day; it becomes the version when request, template and
  // role have none.
  const today = new Date().toISOString().slice(0, 10)
  // What the user asked for goes before the template that the role came from, and that before the
  // role itself. Blank texts are skipped, so a requested name of spaces falls through to the
  // template's name. The description is the exception: it goes from the request straight to the
  // role's positioning.
  return {
    schemaVersion: 1,
    kind: TEMPLATE_KIND,
    id: slugify(firstText(requested.id, templateRef?.id, role.id, role.title) ?? '', `digital-human-${wkpCode}`),
    name: firstText(requested.name, templateRef?.name, role.title) ?? wkpCode,
    version: firstText(requested.version, templateRef?.version, role.version) ?? today,
    description: firstText(requested.description) ?? role.positioning,
    icon: requested.icon?.trim() ?? null,
    tags: toTextList(requested.tags),
    author: firstText(requested.author),
    parts: PARTS,
  }
}

function collectAppDependencies({ partners }: RoleSurroundings, wkpCode: string): TemplateAppDependency[] {
  const apps = partners.listWorkspaceAppAccess(wkpCode)
  // The callable ids decide what is listed; the access list only adds details. An app that isn't
  // found there still appears with its code, and its undefined fields vanish in JSON.
  return partners.resolveCallableAppIds(wkpCode).map(appCode => {
    const app = apps.find(bound => bound.appCode === appCode)
    return {
      appCode,
      name: firstText(app?.appName),
      minVersion: firstText(app?.appVersion),
      icon: firstText(app?.appIcon),
    }
  })
}

/** A slug whose agent is gone is passed over. */
const exportAgents = ({ agents }: RoleSurroundings, files: ExportFiles, slugs: string[]): string[] =>
  slugs.flatMap(slug => {
    const agent = agents.getAgent(slug)
    // An empty list makes `flatMap` drop the slug, so the result names only agents whose files
    // were added.
    if (!agent) return []
    files.addJson(`agents/${slug}/agent.manifest.json`, agent.manifest)
    files.add(`agents/${slug}/SKILL.md`, agent.skill)
    return slug
  })

const exportKnowledge = (files: ExportFiles, contentFolder: string) =>
  inKnowledgeLine(contentFolder, async root => {
    // Documents and compiled files are gathered within one turn of the knowledge line, so that
    // both lists describe the same state of the folder.
    const knowledgeFiles = await files.addListed('resources/docs', await toRelativeFileList(officialFolder(root)))
    // The file of the search index follows later, and may still hold the text of a document that was deleted.
    await callKnowledgeThread('flushSearchIndexes')
    // Has to be listed after the flush, or the archive could take in the index as it was before.
    const compiled = await listCompiledKnowledgeFiles(root)
    // Read through `readPortableKnowledge` instead of being copied as they are, unlike the
    // documents above.
    const compiledKnowledgeFiles = await files.addListed('resources/knowledge', compiled, readPortableKnowledge)
    return { knowledgeFiles, compiledKnowledgeFiles }
  })

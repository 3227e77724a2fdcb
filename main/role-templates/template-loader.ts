/*
 * Turns a template folder or zip archive into one object with all that an installation needs, or
 * into a summary of it. An archive is unpacked into a temporary folder first; from there both
 * kinds go through the same PackageReader, and the parts are checked before the role profile is
 * put together. Temporary folders last until cleanup, which whoever calls loadTemplate must run
 * when done with the files. Documents can stay in the archive, and then only their names are
 * listed.
 */
import { stat } from 'node:fs/promises'
import { join, parse, resolve, sep } from 'node:path'
import type { DigitalHumanTemplateSummary } from '../../common/digital-humans/role-template'
import { byRelativePath, type ListedFile, listFolder, makeTemporaryFolder, removeFolder } from './folders'
import { assertSafeRelativePath, isZipPath, toText } from './naming'
import { MANIFEST_FILE, type PackagedAgent, PackageReader } from './package-reader'
import { normalizeRoleProfile } from './role-profile'
import { assertInstallable } from './template-faults'
import { extractZipArchive, UnpackAllowance } from './zip-extract'
import { ZIP_MAX_SKILL_ENTRIES, ZIP_MAX_TEMPLATE_ENTRIES } from './zip-format'

/** Most of a package, which lies at the top of its archive or in one folder. An inspection needs only their names. */
const isDocument = (name: string): boolean => /^(?:[^/]+\/)?resources\/(?:docs|knowledge)\//.test(name)

export interface TemplateSkill {
  slug: string
  sourceDir: string
  /** What came out of an archive has kept its limits and holds no links. */
  isUnpacked: boolean
}

export interface LoadedTemplate
  extends Pick<DigitalHumanTemplateSummary, 'manifest' | 'roleProfile' | 'templateRef' | 'apps' | 'schedules'> {
  /** The folder or archive that was given. */
  sourcePath: string
  systemPrompt: string
  rolePrompt: string
  agents: PackagedAgent[]
  knowledgeFiles: ListedFile[]
  compiledKnowledgeFiles: ListedFile[]
  skills: TemplateSkill[]
  /** Removes what was unpacked. The files of the template are gone after that. */
  cleanup(): Promise<void>
}

/**
 * Goes into templateRef alone and doesn't change what is loaded. Without a source it becomes
 * 'local', and without a bundlePath the resolved path is used.
 */
export interface TemplateOrigin {
  source?: string
  bundlePath?: string | null
}

export async function inspectLocalTemplate(templatePath: string): Promise<DigitalHumanTemplateSummary> {
  const template = await loadTemplate(templatePath, {}, isDocument)
  // Can come first because the summary needs only names and texts that are in memory by now.
  await template.cleanup()
  const { sourcePath, templateRef, manifest, roleProfile, apps, schedules } = template
  return {
    templatePath: sourcePath,
    templateRef,
    manifest,
    roleProfile,
    apps,
    agentSlugs: template.agents.map(({ slug }) => slug),
    schedules,
    knowledgeFiles: template.knowledgeFiles.map(({ relativePath }) => relativePath),
    compiledKnowledgeFiles: template.compiledKnowledgeFiles.map(({ relativePath }) => relativePath),
    skillSlugs: template.skills.map(({ slug }) => slug),
    hasSystemPrompt: template.systemPrompt !== '',
    hasRolePrompt: template.rolePrompt !== '',
  }
}

/** Takes a folder or a zip file. A failure leaves no temporary folder. What stays packed is listed, but not there. */
export async function loadTemplate(
  templatePath: string,
  origin: TemplateOrigin = {},
  staysPacked?: (name: string) => boolean,
): Promise<LoadedTemplate> {
  const stats = toText(templatePath) && (await stat(templatePath).catch(() => undefined))
  if (!stats) throw new Error(`本地职业模板不存在: ${templatePath}`)
  const sourcePath = resolve(templatePath)
  // The name alone doesn't decide: a folder called x.zip is read as a folder, and a file without a
  // zip name is refused.
  const isArchive = stats.isFile() && isZipPath(sourcePath)
  if (!isArchive && !stats.isDirectory()) throw new Error('本地职业模板路径必须是目录或 zip 文件')

  const folders: string[] = []
  const cleanup = async () => {
    for (const folder of folders) await removeFolder(folder)
  }
  // Shared by all skill archives of the package, so that many small ones can't exceed together
  // what one may not.
  const skillAllowance = new UnpackAllowance()
  const packedPaths: string[] = []
  async function unpack(kind: 'template' | 'skill', archivePath: string): Promise<string> {
    // '小模板 v1.zip' gives '-v1', as each run of other characters becomes one hyphen. The cut at 48
    // keeps the folder name short.
    const name = parse(archivePath).name.replace(/[^A-Za-z0-9._-]+/g, '-')
    const folder = await makeTemporaryFolder(`korvane-dh-${kind}-${name.slice(0, 48) || kind}-`)
    // Noted before the extraction, so that a folder left half filled by a failure is removed too.
    folders.push(folder)
    if (kind === 'skill') await extractZipArchive(archivePath, folder, ZIP_MAX_SKILL_ENTRIES, skillAllowance)
    else {
      const names = await extractZipArchive(archivePath, folder, ZIP_MAX_TEMPLATE_ENTRIES, undefined, staysPacked)
      // Kept as the paths the files would have had, so that listDocuments can pick them by folder
      // like unpacked ones.
      packedPaths.push(...names.map(name => join(folder, name)))
    }
    return folder
  }

  try {
    const root = isArchive ? await findPackage(await unpack('template', sourcePath)) : sourcePath
    const reader = new PackageReader(root)
    async function listDocuments(folder: string): Promise<ListedFile[]> {
      // The separator at the end keeps a sibling such as resources/docs-old out, and lets the
      // slice below leave 'a/x.md' without a leading slash.
      const start = join(root, folder) + sep
      const packed = packedPaths
        .filter(path => path.startsWith(start))
        .map(path => ({ sourcePath: path, relativePath: assertSafeRelativePath(path.slice(start.length)) }))
      // Sorted after merging, so the order doesn't depend on what stayed packed.
      return [...(await reader.listFiles(folder)), ...packed].sort(byRelativePath)
    }
    const manifest = await reader.readManifest()
    const apps = await reader.readApps()
    const agents = await reader.readAgents()
    const schedules = await reader.readSchedules()
    const knowledgeFiles = await listDocuments('resources/docs')
    const compiledKnowledgeFiles = await listDocuments('resources/knowledge')
    const skills: TemplateSkill[] = []
    for (const skill of await reader.listSkills()) {
      const sourceDir = skill.isArchive ? await unpack('skill', skill.path) : skill.path
      // False only for a plain skill folder in a folder package. A zipped skill is unpacked even
      // there.
      skills.push({ slug: skill.slug, sourceDir, isUnpacked: isArchive || skill.isArchive })
    }
    // Reads the skill files, so it has to wait until the skill archives are unpacked.
    await assertInstallable(agents, schedules, skills)
    const roleProfile = normalizeRoleProfile(manifest, await reader.readRole(), {
      apps: apps.map(({ appCode }) => appCode),
      agents: agents.map(({ slug }) => slug),
      skills: skills.map(({ slug }) => slug),
      requiredResources: knowledgeFiles.map(({ relativePath }) => parse(relativePath).name),
    })
    const { id, version, name } = manifest
    // The prompts are read while this object is built, still inside the try, so a missing role.md
    // also leads to the cleanup below.
    return {
      sourcePath,
      manifest,
      roleProfile,
      templateRef: { id, version, name, source: origin.source || 'local', bundlePath: origin.bundlePath ?? sourcePath },
      systemPrompt: await reader.readOptionalSystemPrompt(),
      rolePrompt: await reader.readRequiredRolePrompt(),
      apps,
      schedules,
      agents,
      knowledgeFiles,
      compiledKnowledgeFiles,
      skills,
      cleanup,
    }
  } catch (error) {
    await cleanup()
    throw error
  }
}

/** People pack the files of a template, or the folder that holds them. */
async function findPackage(folder: string): Promise<string> {
  // A manifest at the top settles it, even if folders below hold one as well.
  const top = new PackageReader(folder)
  if (await top.hasFile(MANIFEST_FILE)) return folder
  const found: string[] = []
  for (const { name } of await listFolder(folder)) {
    const isPackage = !name.startsWith('__MACOSX') && (await top.hasFile(`${name}/${MANIFEST_FILE}`))
    if (isPackage) found.push(join(folder, name))
  }
  // Two names are enough to decide: with none found the first is undefined, with several the
  // second is set, and both cases end in the error.
  const [only, another] = found
  if (only && !another) return only
  throw new Error('zip 包根目录必须直接包含 dh.manifest.json，或只包含一个带 dh.manifest.json 的模板目录')
}

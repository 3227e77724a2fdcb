/*
 * Reads an unpacked template package part by part and turns loosely shaped JSON into typed
 * records. Paths below the root are looked up through one method that refuses to pass links, and
 * text must then keep within a size limit before it is parsed. Absence travels as undefined:
 * required files turn it into an error, optional ones into an empty list or text. The reader holds
 * nothing but the root, so its methods can be called in any order and each call reads the disk
 * again.
 */
import type { Dirent, Stats } from 'node:fs'
import { lstat, readFile } from 'node:fs/promises'
import { join, parse } from 'node:path'
import type {
  DigitalHumanTemplateManifest,
  TemplateAppDependency,
  TemplateScheduleEntry,
} from '../../common/digital-humans/role-template'
import { errorText } from '../../common/error-text'
import { isRecord } from '../../common/is-record'
import { inMegabytes } from '../../common/limits'
import { safeJsonParse } from '../config/json-text'
import { chineseOrder, normalizeDigitalHumanSkillSlug } from '../digital-humans/skill-assets'
import { type ListedFile, listFolder, toRelativeFileList } from './folders'
import { assertSafeRelativePath, isZipPath, toText } from './naming'
import { firstText, toRecord, toTextList } from './role-profile'

export const MANIFEST_FILE = 'dh.manifest.json'
export const TEMPLATE_KIND = 'digital-human.template'

/** Of the files that are read as a whole and parsed. */
const MAX_TEXT_BYTES = 16 * 1024 * 1024

export interface PackagedAgent {
  /**
   * Comes from the agent's manifest, not from the name of its folder.
   */
  slug: string
  /** The catalog of agents checks it when it takes the agent. */
  manifest: Record<string, unknown>
  /**
   * The text of SKILL.md, not a path to it.
   */
  skill: string
}

export interface PackagedSkill {
  /** As the package names it. */
  slug: string
  path: string
  isArchive: boolean
}

/**
 * Reads the files of a template package in a folder. A link counts as absent wherever it stands: through it a
 * stranger could have any file of this machine sent to the model and packed into the next export.
 */
export class PackageReader {
  constructor(readonly root: string) {}

  async readManifest(): Promise<DigitalHumanTemplateManifest> {
    const manifest = await this.requireJson(MANIFEST_FILE)
    if (!isRecord(manifest)) throw new Error('dh.manifest.json 必须是 JSON object')
    // Only text counts: a version written as the number 2 reads as empty and is refused as
    // missing.
    const [id, name, version] = [manifest.id, manifest.name, manifest.version].map(toText)
    if (!id || !name || !version) throw new Error('dh.manifest.json 缺少 id/name/version')
    // Just these fields are carried over. A schemaVersion other than 1 or a different kind is left
    // out without an error, so a caller that depends on them must test for their presence.
    return {
      ...(manifest.schemaVersion === 1 && { schemaVersion: 1 }),
      ...(manifest.kind === TEMPLATE_KIND && { kind: TEMPLATE_KIND }),
      id,
      name,
      version,
      description: firstText(manifest.description),
      icon: typeof manifest.icon === 'string' ? manifest.icon : null,
      tags: toTextList(manifest.tags),
      author: firstText(manifest.author),
      parts: toTextList(manifest.parts),
    }
  }

  /**
   * As arrow fields these keep their reader when they are passed on as plain functions. The role
   * is answered as parsed, with no check of its shape.
   */
  readRole = (): Promise<unknown> => this.requireJson('role.manifest.json')
  readRequiredRolePrompt = async (): Promise<string> => (await this.requireText('role.md')).trim()
  readOptionalSystemPrompt = async (): Promise<string> => toText(await this.readText('system.md'))

  async readApps(): Promise<TemplateAppDependency[]> {
    // An app without a code under either spelling is dropped, and the others are still read.
    return (await this.readItems('apps')).flatMap(app => {
      const appCode = firstText(app.appCode, app.app_code)
      if (!appCode) return []
      return {
        appCode,
        name: firstText(app.name, app.appName),
        minVersion: firstText(app.minVersion, app.min_version),
        icon: firstText(app.icon, app.appIcon),
      }
    })
  }

  async readSchedules(): Promise<TemplateScheduleEntry[]> {
    // The empty list makes flatMap drop a refused schedule, where undefined would stay as an
    // element.
    return (await this.readItems('schedules')).flatMap(schedule => normalizeSchedule(schedule) ?? [])
  }

  async readAgents(): Promise<PackagedAgent[]> {
    const agents: PackagedAgent[] = []
    for (const { name } of await this.listEntries('agents')) {
      const skill = await this.readText(`agents/${name}/SKILL.md`)
      // Skipped before the manifest is read, so damaged JSON in a folder without SKILL.md doesn't
      // stop the others. A plain file in agents ends here too.
      if (skill === undefined) continue
      const manifest = toRecord(await this.readJson(`agents/${name}/agent.manifest.json`))
      const { slug } = manifest
      // An absent or empty slug drops the agent, whereas a number such as 7 stops the whole read
      // with an error.
      if (!slug) continue
      if (typeof slug !== 'string') throw new Error(`agents/${name}/agent.manifest.json 的 slug 必须是文本`)
      assertSafeRelativePath(slug)
      agents.push({ slug, manifest, skill })
    }
    return agents
  }

  async listSkills(): Promise<PackagedSkill[]> {
    const skills = new Map<string, PackagedSkill>()
    for (const entry of await this.listEntries('resources/skills')) {
      const isArchive = entry.isFile() && isZipPath(entry.name)
      // The entry of a link is neither file nor directory, so links fall out here along with files
      // that aren't zips.
      if (!isArchive && !entry.isDirectory()) continue
      const slug = assertSafeRelativePath(isArchive ? parse(entry.name).name : entry.name)
      const storedSlug = normalizeDigitalHumanSkillSlug(slug)
      // The key is the normalized slug, so a folder notes and an archive notes.zip collide. The
      // package is refused, because otherwise the later entry would silently replace the earlier.
      if (skills.has(storedSlug)) throw new Error(`模板包含重复 SKILL: ${slug}`)
      skills.set(storedSlug, { slug, path: join(this.root, 'resources/skills', entry.name), isArchive })
    }
    return [...skills.values()]
  }

  async listFiles(folder: string): Promise<ListedFile[]> {
    // Listing would enter a folder that is itself a link, so its kind is checked first.
    return (await this.find(folder))?.isDirectory() ? toRelativeFileList(join(this.root, folder)) : []
  }

  async hasFile(path: string): Promise<boolean> {
    return (await this.find(path))?.isFile() ?? false
  }

  private async listEntries(folder: string): Promise<Dirent[]> {
    const entries = (await this.find(folder))?.isDirectory() ? await listFolder(join(this.root, folder)) : []
    // The file system promises no order of entries. Sorting gives agents and skills the same order
    // on each read.
    return entries.sort((a, b) => chineseOrder.compare(a.name, b.name))
  }

  /** The file holds a list, or a record with the list under its own name. */
  private async readItems(name: string): Promise<Record<string, unknown>[]> {
    const content = await this.readJson(`${name}.json`)
    const items = isRecord(content) ? content[name] : content
    // A missing file or content of another shape gives an empty list, but damaged JSON has already
    // thrown.
    return Array.isArray(items) ? items.filter(isRecord) : []
  }

  private async requireJson(path: string): Promise<unknown> {
    return parseNamedJson(path, await this.requireText(path))
  }

  private async readJson(path: string): Promise<unknown> {
    const text = await this.readText(path)
    return text === undefined ? undefined : parseNamedJson(path, text)
  }

  private async requireText(path: string): Promise<string> {
    const text = await this.readText(path)
    if (text === undefined) throw new Error(`本地职业模板缺少 ${path}`)
    return text
  }

  private async readText(path: string): Promise<string | undefined> {
    const stats = await this.find(path)
    if (!stats?.isFile()) return undefined
    // The size comes from the file's stats, so an oversized file is refused before it is loaded
    // into memory.
    if (stats.size > MAX_TEXT_BYTES) throw new Error(`${path} 过大，超过 ${inMegabytes(MAX_TEXT_BYTES)} 限制`)
    return readFile(join(this.root, path), 'utf8')
  }

  /** What stands at the path, when only real folders lead there. */
  private async find(path: string): Promise<Stats | undefined> {
    let place = this.root
    let stats: Stats | undefined
    for (const segment of path.split('/')) {
      // For agents/x/SKILL.md with x a link, lstat describes the link itself, which is no
      // directory, so the next round stops before looking behind it. A link as the last segment is
      // answered as such and fails the callers' isFile and isDirectory tests.
      if (stats && !stats.isDirectory()) return undefined
      place = join(place, segment)
      try {
        stats = await lstat(place)
      } catch (error) {
        // Only a missing entry counts as absent. Other failures, such as denied access, must not
        // pass for an optional file that isn't there.
        if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
        throw error
      }
    }
    return stats
  }
}

export function parseNamedJson(name: string, text: string): unknown {
  try {
    return safeJsonParse(text)
  } catch (cause) {
    // The parser sees only text, so the file's name is added here for the message.
    throw new Error(`${name} 不是有效的 JSON：${errorText(cause)}`, { cause })
  }
}

function normalizeSchedule(schedule: Record<string, unknown>): TemplateScheduleEntry | undefined {
  const { params, enabled, queueEnabled } = schedule
  const target = toRecord(schedule.target)
  const type = toText(target.type)
  const name = toText(schedule.name)
  const cron = firstText(schedule.cron, schedule.cronExpr)
  if ((type !== 'app' && type !== 'prompt') || !name || !cron) return undefined
  // Only a literal false disables a schedule: an absent value or the text "false" leaves it
  // enabled. queueEnabled has no such default and stays undefined unless it is a boolean.
  return {
    id: firstText(schedule.id),
    name,
    cron,
    target: {
      type,
      id: firstText(target.id),
      appCode: firstText(target.appCode, target.app_code),
      name: firstText(target.name),
    },
    params: isRecord(params) ? params : undefined,
    enabled: enabled !== false,
    queueEnabled: typeof queueEnabled === 'boolean' ? queueEnabled : undefined,
  }
}

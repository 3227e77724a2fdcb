/*
 * Makes sure that the skill folders which belong to a connector lie under `.agents/skills` in the
 * home folder. The wanted names are compared with the folders that hold a SKILL.md, and an
 * installation runs only when one is missing. DingTalk's program sets up its skill by itself,
 * while Feishu's skills are read out of its program file by file, gathered in a staging folder and
 * then moved into place. The parsers at the end check names and paths before these are used on
 * disk.
 */
import { mkdir, mkdtemp, readdir, rename, rm, stat, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { isRecord } from '../../../common/is-record'
import { isPathWithinDirectoryForCreation } from '../../store/path-containment'
import type { CliConnectorDefinition } from './connector-definitions'
import { assertSuccessful, parseLastJsonObject } from './connector-output'
import type { ConnectorPrograms } from './connector-programs'
import { type ConnectorTrace, logConnectorStage } from './connector-trace'

/**
 * Holds for one call of a program, not for a whole export, which makes a call for each folder and
 * each file.
 */
const SKILL_TIMEOUT_MS = 2 * 60_000

/** The skills that the vendors' programs bring, in the folder of the skills that all the user's agents share. */
export class OfficialSkills {
  private readonly root: string

  constructor(
    private readonly programs: ConnectorPrograms,
    homeDir: string,
  ) {
    this.root = join(homeDir, '.agents/skills')
  }

  /** Gives the connector's skill folders. A skill that is there is left as it is. */
  async ensureOfficialSkills(connector: CliConnectorDefinition, trace: ConnectorTrace): Promise<string[]> {
    logConnectorStage(trace, 'skill-install-started')
    // Feishu's names come from the program, so it is asked even when all skills are there.
    // DingTalk has one fixed skill.
    const wanted = connector.id === 'feishu' ? await this.listEmbeddedFeishuSkillNames(trace) : ['dws']
    const present = await listSkillDirectories(this.root, connector.ownsSkill)
    // With `lark-calendar` and `lark-doc` wanted and only `lark-doc` present, just `lark-calendar`
    // is exported.
    const missing = wanted.filter(name => !present.includes(join(this.root, name)))
    if (missing.length === 0) {
      logConnectorStage(trace, 'skill-install-skipped', { reason: 'already-installed', skillCount: present.length })
      return present
    }
    if (connector.id === 'feishu') await this.exportEmbeddedFeishuSkills(missing, trace)
    else await this.setUpDingtalkSkill(trace)
    // The disk is read again because DingTalk's program writes the folder itself; its success
    // alone doesn't prove that a skill arrived here.
    const folders = await listSkillDirectories(this.root, connector.ownsSkill)
    if (folders.length === 0) throw new Error(`没有找到${connector.name}能力说明`)
    logConnectorStage(trace, 'skill-install-completed', { skillCount: folders.length })
    return folders
  }

  private async setUpDingtalkSkill(trace: ConnectorTrace): Promise<void> {
    const args = ['skill', 'setup', '--mode', 'mono', '--target', 'agents', '--yes']
    assertSuccessful(
      await this.programs.execute('dws', args, { timeoutMs: SKILL_TIMEOUT_MS, trace }),
      '钉钉能力说明安装失败',
    )
  }

  private async listEmbeddedFeishuSkillNames(trace: ConnectorTrace): Promise<string[]> {
    const names = parseFeishuSkillNames(await this.askLark(['list'], '无法读取飞书内置能力', trace))
    // An empty list would otherwise look like "nothing is missing" and pass for a finished
    // installation.
    if (names.length === 0) throw new Error('飞书连接程序没有提供可用能力')
    return names
  }

  /** No skill moves in before all of them are whole. */
  private async exportEmbeddedFeishuSkills(names: string[], trace: ConnectorTrace): Promise<void> {
    await mkdir(this.root, { recursive: true })
    // Staging lies inside the root so that the later renames stay within one folder tree instead
    // of crossing from a temporary folder that may be on another file system, where a rename
    // fails.
    const staging = await mkdtemp(join(this.root, '.lark-embedded-'))
    try {
      for (const name of names) await this.exportEmbeddedFeishuSkill(name, join(staging, name), trace)
      for (const name of names) {
        const folder = join(this.root, name)
        // A skill that became whole while the export ran is kept, and its staged copy goes with
        // the staging folder.
        if (await isSkillDirectory(folder)) continue
        // A rename can't replace a folder that has content, so a leftover without SKILL.md is
        // cleared first.
        await rm(folder, { recursive: true, force: true })
        await rename(join(staging, name), folder)
      }
    } finally {
      await rm(staging, { recursive: true, force: true })
    }
  }

  private async exportEmbeddedFeishuSkill(name: string, destination: string, trace: ConnectorTrace): Promise<void> {
    // The loop also meets the folders that are added meanwhile, and none twice.
    const folders = new Set([name])
    for (const folder of folders) {
      const listing = await this.askLark(['list', folder], `无法读取${name}能力目录`, trace)
      // The parser goes through the whole listing before the first entry is used, so one bad path
      // stops the export before a file of that listing is written.
      for (const { path, file, isFolder } of parseFeishuSkillEntries(listing, name, destination)) {
        if (isFolder) {
          folders.add(path)
          continue
        }
        const content = parseFeishuSkillContent(await this.askLark(['read', path], `无法读取${name}能力内容`, trace))
        await mkdir(dirname(file), { recursive: true })
        await writeFile(file, content)
      }
    }
    // Also catches an empty listing, for which the destination was never created.
    if (!(await isSkillDirectory(destination))) throw new Error(`${name}能力内容不完整`)
  }

  /**
   * Gives the raw output. The parsers pick the JSON out of it, since other text may surround the
   * answer.
   */
  private async askLark(words: string[], fallback: string, trace: ConnectorTrace): Promise<string> {
    const args = ['skills', ...words, '--json']
    const result = await this.programs.execute('lark-cli', args, { timeoutMs: SKILL_TIMEOUT_MS, trace })
    assertSuccessful(result, fallback)
    return result.stdout
  }
}

/**
 * A failing `stat`, whatever the reason, counts as "no skill here".
 */
const isSkillDirectory = (folder: string): Promise<boolean> =>
  stat(join(folder, 'SKILL.md')).then(
    file => file.isFile(),
    () => false,
  )

async function listSkillDirectories(root: string, include: (name: string) => boolean): Promise<string[]> {
  // Before the first installation the root may not exist; the empty list then makes every wanted
  // skill missing.
  const names = await readdir(root).catch(() => [])
  const folders = names.filter(include).map(name => join(root, name))
  const areSkills = await Promise.all(folders.map(isSkillDirectory))
  return folders.filter((_, index) => areSkills[index]).sort()
}

/**
 * An answer without the list gives an empty one. The callers decide what that means: an error for
 * the skill names, an empty folder for entries.
 */
function listIn(answer: string, member: string): unknown[] {
  const list = parseLastJsonObject(answer)?.[member]
  return Array.isArray(list) ? list : []
}

/**
 * Names become folder names, so the pattern admits no dots or separators. Others are dropped
 * without an error, and duplicates are merged.
 */
function parseFeishuSkillNames(answer: string): string[] {
  const names = listIn(answer, 'skills').flatMap(skill =>
    isRecord(skill) && typeof skill.name === 'string' && /^lark-[a-z0-9-]+$/.test(skill.name) ? skill.name : [],
  )
  return [...new Set(names)].sort()
}

/** A path begins with the skill's name, also in the listing of one of its folders. */
function parseFeishuSkillEntries(answer: string, skillName: string, destination: string) {
  return listIn(answer, 'entries').map(entry => {
    if (!isRecord(entry)) throw new Error(`${skillName}能力目录格式无效`)
    const path = typeof entry.path === 'string' ? entry.path : ''
    const [first, ...segments] = path.split('/')
    // `lark-doc/references/search.md` becomes `references/search.md` below the destination; the
    // skill's name is already the destination's last part.
    const file = join(destination, ...segments)
    // The segments are checked as given, because `join` folds `..` away. A missing path and the
    // bare skill name fail here too.
    const isPlain = segments.length > 0 && !segments.some(segment => ['', '.', '..'].includes(segment))
    if (first !== skillName || !isPlain || !isPathWithinDirectoryForCreation(file, destination)) {
      throw new Error(`${skillName}能力目录包含无效路径`)
    }
    return { path, file, isFolder: entry.is_dir === true }
  })
}

function parseFeishuSkillContent(answer: string): string {
  const content = parseLastJsonObject(answer)?.content
  // Only a missing or non-text content is refused; an empty file is valid.
  if (typeof content !== 'string') throw new Error('飞书能力内容格式无效')
  return content
}

/*
 * Turns a skill of the market into a local folder that an importer can read. The input is checked
 * before anything is downloaded, the archive must match its digest before it is unpacked, and its
 * SKILL.md must pass the loading checks before it is stamped. Archive and unpacked files lie in
 * two nested temporary folders that go when the callback settles, so whatever shall stay must be
 * copied within it.
 */
import { readFile, rename, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { parseDocument } from 'yaml'
import type { MarketSkillInstallInput } from '../../common/digital-humans/builder'
import { findFrontMatter } from '../../platform/front-matter'
import { isSkillFileName } from '../config/skills/filesystem-skill-store'
import { SKILL_FILE_NAME } from '../config/skills/skill-file'
import { assertLoadableSkill, REQUIRED_SKILL_FIELDS, readSkillFields } from '../config/skills/skill-refusal'
import type { SkillImportSource } from '../digital-humans/skill-assets'
import { streamDigestOfFile } from '../store/file-assets/durable-files'
import { downloadFile } from './download-file'
import { inTemporaryFolder, toRelativeFileList } from './folders'
import { requireInput, toSafeTemplateFileName, toText } from './naming'
import { extractZipArchive } from './zip-extract'
import { ZIP_MAX_SKILL_ENTRIES } from './zip-format'

export interface MarketDownload {
  bytes: number
  sha256: string
  version: string
}

/** Downloads, checks, unpacks and stamps a skill of the market. Its folder is there only while `use` runs. */
export async function withMarketSkill<T>(
  input: MarketSkillInstallInput,
  use: (source: SkillImportSource, download: MarketDownload) => Promise<T>,
): Promise<T> {
  const slug = requireInput(input.slug, '缺少市场 Skill 标识')
  const version = requireInput(input.version, '缺少市场 Skill 版本')
  const address = requireInput(input.downloadUrl, '缺少市场 Skill 下载地址')
  const sha256 = toText(input.sha256).toLowerCase()
  // An absent digest has become the empty text by now and fails here, so the comparison below
  // can't be skipped by leaving it out.
  if (!/^[0-9a-f]{64}$/.test(sha256)) throw new Error('市场 Skill 下载摘要无效')

  return inTemporaryFolder('skill-market-install-', async downloadFolder => {
    const archive = join(downloadFolder, `${toSafeTemplateFileName(slug)}-${toSafeTemplateFileName(version)}.zip`)
    const bytes = await downloadFile(address, archive)
    // The size is optional: without a finite number the digest alone decides.
    if (Number.isFinite(input.size) && input.size !== bytes) {
      throw new Error(`市场 Skill 文件大小校验失败：期望 ${input.size} bytes，实际 ${bytes} bytes`)
    }
    if ((await streamDigestOfFile(archive)).sha256 !== sha256)
      throw new Error('市场 Skill 文件完整性校验失败（SHA-256 不匹配）')
    // A second folder keeps the archive out of the skill. Unpacked beside it, a SKILL.md at the
    // top level would make the zip one of the skill's own files.
    return inTemporaryFolder('skill-market-package-', async folder => {
      await extractZipArchive(archive, folder, ZIP_MAX_SKILL_ENTRIES)
      const skillFile = await resolveSkillFile(folder)
      await writeFile(skillFile, withMarketStamps(await readFile(skillFile, 'utf8'), slug, input))
      // The source is the folder around SKILL.md: with a/b/SKILL.md, whatever lies outside a/b is
      // not handed on.
      return use({ sourcePath: dirname(skillFile), slug }, { bytes, sha256, version })
    })
  })
}

/** The one SKILL.md of the archive, at any depth, under its exact name. */
async function resolveSkillFile(folder: string): Promise<string> {
  const files = await toRelativeFileList(folder)
  const [found, another] = files.filter(({ sourcePath }) => isSkillFileName(basename(sourcePath)))
  if (!found) throw new Error('市场 Skill ZIP 缺少 SKILL.md')
  if (another) throw new Error('市场 Skill ZIP 只能包含一个 SKILL.md')
  const skillFile = join(dirname(found.sourcePath), SKILL_FILE_NAME)
  await rename(found.sourcePath, skillFile)
  return skillFile
}

/** Says in the front matter where the skill came from. The author's keys, their order and comments stay. */
function withMarketStamps(text: string, slug: string, input: MarketSkillInstallInput): string {
  const fields = readSkillFields(text, slug)
  // Text of blanks counts as absent, while a value of another type counts as present unless it is
  // null or undefined, so 0 and false do.
  const isPresent = (key: string) =>
    typeof fields[key] === 'string' ? toText(fields[key]) !== '' : fields[key] != null
  const missing = REQUIRED_SKILL_FIELDS.find(key => !isPresent(key))
  if (missing) throw new Error(`市场 Skill 的 SKILL.md frontmatter 缺少 ${missing}`)
  assertLoadableSkill(text, slug)

  // These replace what the author wrote under the same keys, unlike the offers below.
  const stamps = {
    install_source: 'market',
    install_method: 'market',
    skill_id: String(input.skillId),
    enabled_at: new Date().toISOString(),
  }
  const offers = {
    version: input.version,
    name_zh: toText(input.nameCn) || toText(input.name),
    icon: toText(input.iconUrl),
  }
  // An offer only fills a gap: an author's version 1.2.0 stays even if the market says 1.3.0.
  const additions = Object.entries(offers).filter(([key, value]) => value && !isPresent(key))
  const { yaml = '', body = '' } = findFrontMatter(text) ?? {}
  const document = parseDocument(yaml)
  // A node of its own: one that held a number before would write "1.10" without quotes.
  for (const [key, value] of [...Object.entries(stamps), ...additions]) document.set(key, document.createNode(value))
  // A line width of 0 turns folding off, so long descriptions stay on one line.
  return `---\n${document.toString({ lineWidth: 0 })}---\n${body}`
}

import { lstat } from 'node:fs/promises'
import { inMegabytes } from '../../common/limits'
import { walkFolder } from './folders'
import { ZIP_MAX_SKILL_ENTRIES, ZIP_MAX_TEMPLATE_UNCOMPRESSED_BYTES } from './zip-format'

/** A skill is copied with its whole folder, and a SKILL.md may lie among all of the user's downloads. */
export async function assertSkillWithinLimits(folder: string): Promise<void> {
  const refuse = (limit: string) =>
    new Error(`技能目录过大，超过 ${limit}限制: ${folder}。请把技能放进单独的文件夹后再导入。`)
  let entries = 0
  let bytes = 0
  for await (const { entry, sourcePath } of walkFolder(folder)) {
    if (++entries > ZIP_MAX_SKILL_ENTRIES) throw refuse(`${ZIP_MAX_SKILL_ENTRIES} 个文件的`)
    if (entry.isFile()) bytes += (await lstat(sourcePath)).size
    if (bytes > ZIP_MAX_TEMPLATE_UNCOMPRESSED_BYTES)
      throw refuse(`${inMegabytes(ZIP_MAX_TEMPLATE_UNCOMPRESSED_BYTES)} `)
  }
}

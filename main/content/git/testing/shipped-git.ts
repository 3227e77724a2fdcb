import { resolve } from 'node:path'
import { build } from '../../../../scripts/build.mjs'

/** The program's resources, with the git in them that its start insists on. */
export async function resourcesWithGit(): Promise<string> {
  await build({ only: ['git'] })
  return resolve(import.meta.dirname, '../../../../resources')
}

import { lstatSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import type { SkillFileNode } from './skill-port'

/** The files of a skill's folder as a tree: at its top folders first, each group by name. Links are not followed. */
export const listPackageFiles = (packagePath: string): SkillFileNode[] =>
  readFolder(packagePath).sort((a, b) =>
    a.type === b.type ? a.name.localeCompare(b.name) : a.type === 'directory' ? -1 : 1,
  )

function readFolder(folder: string): SkillFileNode[] {
  const nodes: SkillFileNode[] = []
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    const path = join(folder, entry.name)
    if (entry.isDirectory()) {
      const children = readFolder(path)
      if (children.length > 0) nodes.push({ name: entry.name, type: 'directory', children })
    } else if (entry.isFile() || entry.isSymbolicLink()) {
      nodes.push({ name: entry.name, type: 'file', size: lstatSync(path).size })
    }
  }
  return nodes
}

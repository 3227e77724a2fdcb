import { isAlias, LineCounter, parseDocument, visit } from 'yaml'
import { errorText } from '../../../common/error-text'
import { findFrontMatter, splitFrontMatter } from '../../../platform/front-matter'
import { assertSkillSize, readSkillFile } from './skill-file'

export const REQUIRED_SKILL_FIELDS = ['name', 'description'] as const

/** The label names the skill for the user: by its path, or by its slug when the path is a temporary one. */
export const unloadableSkill = (label: string, reason?: string): Error =>
  new Error(`SKILL.md 缺少可加载的 name 或 description: ${label}${reason ? `（${reason}）` : ''}`)

/** Fails with what the author of this SKILL.md has to mend. */
export function assertLoadableSkill(text: string, label: string): void {
  assertSkillSize(Buffer.byteLength(text), label)
  const fields = readSkillFields(text, label)
  for (const key of REQUIRED_SKILL_FIELDS) {
    const value = fields[key] ?? ''
    if (value === '') throw unloadableSkill(label, `没有填写 ${key}`)
    if (typeof value !== 'string') throw unloadableSkill(label, `${key} 必须是文本，请加上引号`)
    // What older Chinese editors save reads as a row of such characters.
    if (value.includes('\uFFFD')) throw unloadableSkill(label, '文件不是 UTF-8 编码，请用 UTF-8 重新保存')
  }
}

/**
 * What is wrong with the new text of a SKILL.md that can be loaded today: the skill would vanish from its partner without
 * a word. Nothing for one that can't be loaded yet, since it is still being written.
 */
export function findSkillLoss(skillFile: string, newText: string): string | undefined {
  const faultOf = (read: () => string) => {
    try {
      assertLoadableSkill(read(), skillFile)
      return undefined
    } catch (error) {
      return errorText(error)
    }
  }
  const loss = faultOf(() => newText)
  return loss && !faultOf(() => readSkillFile(skillFile)) ? loss : undefined
}

/** The front matter of a SKILL.md. Fails with the reason when there is none that can be read. */
export function readSkillFields(text: string, label: string): Record<string, unknown> {
  let yaml: string | undefined
  try {
    yaml = findFrontMatter(text)?.yaml
    if (yaml !== undefined) return splitFrontMatter(text).frontMatter
  } catch (error) {
    throw unloadableSkill(label, describeYamlFault(yaml ?? '') ?? errorText(error))
  }
  throw unloadableSkill(label, '文件必须是 UTF-8 编码，以 "---" 开头，并以另一行 "---" 结束这些字段')
}

function describeYamlFault(yaml: string): string | undefined {
  const lineCounter = new LineCounter()
  const document = parseDocument(yaml, { lineCounter, prettyErrors: false })
  const faults = document.errors.map(({ pos, message }) => ({ offset: pos[0], message }))
  // A value like *.ts is an alias in YAML, of which the parser itself tells no place.
  const anchors = new Set<string | undefined>()
  visit(document, {
    Node(_key, node) {
      if (!isAlias(node)) anchors.add(node.anchor)
      else if (!anchors.has(node.source)) {
        faults.push({ offset: node.range?.[0] ?? 0, message: `Unresolved alias *${node.source}` })
      }
    },
  })
  const [fault] = faults
  // The first line of the file is the "---".
  return fault && `第 ${lineCounter.linePos(fault.offset).line + 1} 行的 YAML 有误：${fault.message}`
}

import { dirname, join } from 'node:path'
import { readFileInside } from '../../store/path-containment'

export interface TemplateMeta {
  id: string
  name: string
  description: string
  /** Fields that the template can't do without. */
  required: string[]
  optional: string[]
}

export interface TemplateFile {
  content: string
  meta: TemplateMeta
}

export const getTemplatePath = (sourcePath: string, templateId: string): string =>
  join(sourcePath, 'templates', `${templateId}.html`)

/** Null when the file can't be read, or lies elsewhere. */
export async function loadTemplate(
  workspacePath: string,
  sourcePath: string,
  templateId: string,
): Promise<TemplateFile | null> {
  const path = getTemplatePath(sourcePath, templateId)
  try {
    const content = await readFileInside(dirname(path), path, workspacePath)
    return { content, meta: parseTemplateHeader(content) ?? describe(templateId) }
  } catch {
    return null
  }
}

/** A comment at the top of the file describes the template in lines such as "@required id, title". */
export function parseTemplateHeader(content: string): TemplateMeta | null {
  const header = /^\s*<!--(.*?)-->/s.exec(content)?.[1]
  if (header === undefined) return null
  const tag = (name: string) => new RegExp(`@${name}[^\\S\\n]+(.*)`).exec(header)?.[1]?.trim() ?? ''
  const list = (name: string) =>
    tag(name)
      .split(',')
      .map(field => field.trim())
      .filter(Boolean)
  const id = tag('template')
  if (!id) return null
  return {
    id,
    name: tag('name') || id,
    description: tag('description'),
    required: list('required'),
    optional: list('optional'),
  }
}

const describe = (id: string): TemplateMeta => ({ id, name: id, description: '', required: [], optional: [] })

/** One warning for each required field that the data lacks. */
export const validateTemplateData = ({ required }: TemplateMeta, data: Record<string, unknown>): string[] =>
  required
    .filter(field => !Object.hasOwn(data, field) || data[field] === null)
    .map(field => `Missing required field: "${field}"`)

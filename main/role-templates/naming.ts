import { extname, win32 } from 'node:path'
import { cutText } from '../../common/cut-text'

/** A part of an id or of a path. Dots alone would lead out of a folder. */
export function slugify(value: string, fallback: string): string {
  const slug = withoutOuterHyphens(value.toLowerCase().replace(/[^a-z0-9._-]+/g, '-'))
  return /^\.*$/.test(slug) ? fallback : slug
}

export function toSafeTemplateFileName(value: string): string {
  const name = value
    .trim()
    .replace(/[<>:"/\\|?*]+/g, '-')
    .replace(/\s+/g, '-')
  return cutText(withoutOuterHyphens(name), 100) || 'digital-human-template'
}

/** The look-behind keeps a long run of hyphens from being searched once for each of them. */
const withoutOuterHyphens = (text: string): string => text.replace(/^-+|(?<!-)-+$/g, '')

/** The path with forward slashes, when it stays below the folder that it is joined to. */
export function assertSafeRelativePath(path: string): string {
  if (!isSafeRelativePath(path)) throw new Error(`模板包含不安全路径: ${path}`)
  return path.replaceAll('\\', '/')
}

export const isSafeRelativePath = (path: string): boolean =>
  path !== '' && !win32.isAbsolute(path) && !path.split(/[\\/]/).includes('..')

export const isZipPath = (path: string): boolean => extname(path).toLowerCase() === '.zip'

/** The code that a page gave, without blanks around it. */
export const requirePartnerCode = (wkpCode: unknown): string => requireInput(wkpCode, '缺少数字伙伴工作空间')

export function requireInput(value: unknown, complaint: string): string {
  const text = toText(value)
  if (!text) throw new Error(complaint)
  return text
}

/** Whatever is no text reads as the empty one. */
export const toText = (value: unknown): string => (typeof value === 'string' ? value.trim() : '')

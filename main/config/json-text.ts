/*
 * Reads JSON from text or a file, first dropping a leading byte order mark, which `JSON.parse`
 * would reject.
 */
import { readFileSync } from 'node:fs'

export const stripBom = (text: string): string => (text.startsWith('\uFEFF') ? text.slice(1) : text)

export const safeJsonParse = (text: string): unknown => JSON.parse(stripBom(text))

export const readJsonFileSync = (filePath: string): unknown => safeJsonParse(readFileSync(filePath, 'utf8'))

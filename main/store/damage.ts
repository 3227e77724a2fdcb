import { existsSync, rmSync, writeFileSync } from 'node:fs'
import { log } from '../logging/product-log'

export const DAMAGED = 'Korvane 的数据文件有一处损坏，有些内容读不出来。请重新启动 Korvane，启动时会自动修复。'

/** Stands beside a damaged database until it is rescued: at the next start, or at once when a start fails. */
export const damageMark = (filePath: string): string => `${filePath}.damaged`

export const isDamage = (error: unknown): boolean =>
  error instanceof Error && 'code' in error && /^SQLITE_(NOTADB|CORRUPT)/.test(String(error.code))

/** A statement of ours that SQLite can't carry out: by a fault in it, or since the schema or the rows are damaged. */
export const isRefusedStatement = (error: unknown): boolean =>
  error instanceof Error && 'code' in error && /^SQLITE_(ERROR|CONSTRAINT)/.test(String(error.code))

let tellOfDamage = () => {}
let hasTriedRescue = false

/** For whoever offers the user the new start. */
export function onDamage(listener: () => void): void {
  tellOfDamage = listener
}

/** SQLite reports damage only where it reads, so whoever meets it leaves the mark. */
export function markAsDamaged(filePath: string, finding: string): void {
  try {
    if (!existsSync(damageMark(filePath))) {
      log.error('[database] damaged:', finding)
      writeFileSync(damageMark(filePath), finding)
    }
  } catch (error) {
    log.error('[database] the damage could not be noted:', error)
  }
  tellOfDamage()
}

/** After another process has looked. */
export function tellOfMarkedDamage(filePath: string): void {
  if (existsSync(damageMark(filePath))) tellOfDamage()
}

/** Whatever becomes of it, this process has no further one to offer. */
export function noteRescue(): void {
  hasTriedRescue = true
}

export const removeDamageMark = (filePath: string): void => rmSync(damageMark(filePath), { force: true })

/**
 * False once this process has tried the rescue: then the disk is full or fails, and starting anew would never end.
 */
export const needsNewStart = (filePath: string): boolean => !hasTriedRescue && existsSync(damageMark(filePath))

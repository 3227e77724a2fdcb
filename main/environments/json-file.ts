import { closeSync, fsyncSync, mkdirSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { readJsonFileSync } from '../config/json-text'

/** A small JSON file that one value lives in. A missing or damaged file reads as the fallback. */
export class RuntimeHomeJsonFile<T> {
  constructor(
    private readonly filePath: string,
    private readonly fallback: () => T,
    private readonly isValid: (value: unknown) => value is T,
  ) {}

  path(): string {
    return this.filePath
  }

  read(): T {
    try {
      const value = readJsonFileSync(this.filePath)
      return this.isValid(value) ? value : this.fallback()
    } catch {
      return this.fallback()
    }
  }

  write<Value extends T>(value: Value): Value {
    if (!this.isValid(value)) throw new Error(`Invalid runtimeHome JSON value: ${this.filePath}`)
    writeJsonAtomic(this.filePath, value)
    return value
  }

  update(mutator: (value: T) => T): T {
    return this.write(mutator(this.read()))
  }
}

/** Replaces the file as a whole, before the call returns. For large or frequent content take `writeFileAtomic`. */
export function writeJsonAtomic(filePath: string, value: unknown): void {
  mkdirSync(dirname(filePath), { recursive: true })
  const temporaryPath = `${filePath}.${process.pid}.${Date.now()}.tmp`
  try {
    const file = openSync(temporaryPath, 'w')
    try {
      writeFileSync(file, `${JSON.stringify(value, null, 2)}\n`)
      fsyncSync(file)
    } finally {
      closeSync(file)
    }
    renameSync(temporaryPath, filePath)
  } catch (error) {
    rmSync(temporaryPath, { force: true })
    throw error
  }
}

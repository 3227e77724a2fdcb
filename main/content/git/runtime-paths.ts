import { isAbsolute, relative, resolve, sep } from 'node:path'

/** Paths in the manifest and the inventory are relative to the target's folder, with "/" between their names. */
export function assertRelativeResourcePath(path: unknown): asserts path is string {
  const isRelative =
    typeof path === 'string' &&
    !/^[A-Za-z]:|[\\\0]/.test(path) &&
    path.split('/').every(name => !['', '.', '..'].includes(name))
  if (!isRelative) throw new Error(`Managed Git resource path is invalid: ${path}`)
}

export function assertWithin(root: string, path: string): void {
  const way = relative(root, path)
  if (way.split(sep)[0] === '..' || isAbsolute(way)) throw new Error('Managed Git runtime path escapes its target root')
}

export function resolveInside(root: string, path: string): string {
  const resolved = resolve(root, path)
  assertWithin(root, resolved)
  return resolved
}

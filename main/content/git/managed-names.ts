/*
 * Decides which ids and paths may be used for managed folders and git operations, and throws on
 * the others.
 */
import { hasControlCharacters } from '../commands/field-rules'

export const isOid = (text: string): boolean => /^[0-9a-f]{40,64}$/.test(text)

/** An id that becomes the name of a folder. */
export function safeIdentity(label: string, id: string): string {
  // The first character must be a letter or digit, which rules out '..' and names that look like
  // options.
  if (!/^[A-Za-z0-9][\w.-]{0,199}$/.test(id)) throw new Error(`${label} is not a safe managed-storage identity`)
  return id
}

export const foldCase = (path: string): string => path.normalize().toLocaleLowerCase('en-US')

export function assertManagedPath(path: string): void {
  if (path === '' || path !== path.normalize() || /^\/|^[A-Za-z]:|\\/.test(path) || hasControlCharacters(path)) {
    throw new Error('Managed Git operation path is invalid')
  }
  // Folded first, so that '.GIT' is refused like '.git'.
  const names = foldCase(path).split('/')
  if (names.some(name => ['', '.', '..', '.git'].includes(name))) {
    throw new Error('Managed Git operation path targets traversal or internal Git state')
  }
  // Reserved at the top level only: 'docs/.gitmodules' passes.
  if (names[0] === '.gitattributes' || names[0] === '.gitmodules') {
    throw new Error('Managed Git behavior files are reserved')
  }
}

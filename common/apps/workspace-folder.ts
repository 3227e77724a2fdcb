const MAX_NAME_LENGTH = 128
const UNSAFE_NAME = /[<>:"/\\|?*\u0000-\u001f]|[. ]$/

/** The last part of a partner's folder, by which the user finds it; nothing when no folder can be called so. */
export function workspaceFolderName(ownerDir: string): string | undefined {
  const path = ownerDir.trim().replace(/[\\/]+$/, '')
  const name = path.split(path.includes('\\') ? '\\' : '/').at(-1) ?? ''
  return name && name.length <= MAX_NAME_LENGTH && !UNSAFE_NAME.test(name) ? name : undefined
}

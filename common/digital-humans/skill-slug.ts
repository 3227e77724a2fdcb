/**
 * The folder name under which a skill of any name is installed. Empty for a name without a single fitting character,
 * such as a Chinese one; `skillSlugFromHash` then gives the folder name.
 */
export const toSkillSlug = (name: string): string =>
  name
    .toLowerCase()
    .replace(/[^a-z0-9._-]+/g, '-')
    .replace(/^-+/, '')
    .slice(0, 64)
    .replace(/-+$/, '')

/** Takes the SHA-256 of the name in small hexadecimal digits, so the same name always gives the same folder. */
export const skillSlugFromHash = (sha256: string): string => `skill-${sha256.slice(0, 10)}`

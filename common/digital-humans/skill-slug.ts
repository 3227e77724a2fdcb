/**
 * The folder name under which a skill of any name is installed. Empty for a name with any character outside ASCII,
 * since its rest would not tell "PDF合并" from "PDF转图片"; `skillSlugFromHash` then gives the folder name.
 */
export const toSkillSlug = (name: string): string =>
  /\P{ASCII}/u.test(name)
    ? ''
    : name
        .toLowerCase()
        .replace(/[^a-z0-9._-]+/g, '-')
        .replace(/^-+/, '')
        .slice(0, 64)
        .replace(/-+$/, '')

/** Takes the SHA-256 of the name in small hexadecimal digits, so the same name always gives the same folder. */
export const skillSlugFromHash = (sha256: string): string => `skill-${sha256.slice(0, 10)}`

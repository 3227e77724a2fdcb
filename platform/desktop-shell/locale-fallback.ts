import { spawnSync } from 'node:child_process'

/** The language of the user's locale, such as "zh_CN", whether that locale is generated or not. */
export function localeLanguage({ LC_ALL, LC_MESSAGES, LANG }: NodeJS.ProcessEnv): string | undefined {
  return /^([a-z]{2,3}(?:_[A-Z]{2})?)(?:[.@]|$)/.exec(LC_ALL || LC_MESSAGES || LANG || '')?.[1]
}

/**
 * What a child's environment needs besides this one to read Chinese arguments and file names. Under a locale that
 * isn't generated, programs of Linux know only ASCII: GTK refuses its arguments, Chromium skips such files.
 */
export function localeFallback(environment = process.env, platform = process.platform): Record<string, string> {
  if (platform !== 'linux') return {}
  const { stdout, stderr } = spawnSync('locale', ['charmap'], { env: environment, encoding: 'utf8', timeout: 2_000 })
  // It complains when any one category is missing, and programs then drop the whole locale.
  if (stdout?.trim() === 'UTF-8' && !stderr) return {}
  const language = environment.LANGUAGE || localeLanguage(environment)
  return { LC_ALL: 'C.UTF-8', ...(language && { LANGUAGE: language }) }
}

/*
 * Checks on Linux that the variables from localeVariables, laid over an environment whose locale
 * does not exist, make the locale program report UTF-8 as its charmap.
 */
import { execFileSync } from 'node:child_process'
import { expect, it } from 'vitest'
import { localeVariables } from './command-locale'

it.runIf(process.platform === 'linux')(
  'gives commands letters of all languages where the user’s locale is missing',
  async () => {
    const env = { PATH: process.env.PATH, LANG: 'zz_ZZ.UTF-8' }
    const variables = await localeVariables(env)
    const letters = execFileSync('locale', ['charmap'], { env: { ...env, ...variables }, encoding: 'utf8' })
    expect(letters.trim()).toBe('UTF-8')
  },
)

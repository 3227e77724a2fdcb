import { execFile } from 'node:child_process'
import { findProgram } from './find-program'

let found: Promise<Record<string, string>> | undefined

/**
 * What a command needs on top of its environment to know names in all languages. Where the user's locale is missing or has
 * no such letters, LibreOffice and others don't find a file with a Chinese name. Asked once per program.
 */
export function localeVariables(env: NodeJS.ProcessEnv): Promise<Record<string, string>> {
  found ??= new Promise(done => {
    const program = findProgram('locale', env)
    if (!program) return done({})
    execFile(program, ['charmap'], { env, timeout: 2_000 }, (error, output) => {
      const isEnough = error !== null || output.trim() === 'UTF-8'
      done(isEnough ? {} : { LC_ALL: process.platform === 'darwin' ? 'en_US.UTF-8' : 'C.UTF-8' })
    })
  })
  return found
}

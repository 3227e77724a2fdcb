/*
 * Prepares the run parameters of scheduled apps for leaving a machine and for coming back to one.
 * On the way out, settings tied to the machine and password values are taken away; when a package
 * is installed again, passwords entered earlier are put back. Which variables are passwords is
 * decided by `isPassword`, given the whole parameters.
 */
import { isRecord } from '../../common/is-record'
import { isPassword, variablesOf } from '../apps/schemas/password-values'

type Params = Record<string, unknown>

/** They choose a program and folders, which mean something on one machine only. */
const MACHINE_PATHS = ['browserPath', 'userDir', 'savePath']

/** Older run parameters keep these settings beside their `runConfig`. */
export function withoutMachinePaths(params: Params): Params {
  // Works on one level only, which is why it is applied to the parameters and to `runConfig`
  // separately. A `runConfig` that is no record stays as it was.
  const strip = (holder: Params) =>
    Object.fromEntries(Object.entries(holder).filter(([key]) => !MACHINE_PATHS.includes(key)))
  return { ...strip(params), ...(isRecord(params.runConfig) && { runConfig: strip(params.runConfig) }) }
}

export const hasPasswords = (params: Params): boolean =>
  variablesOf(params).some(variable => isPassword(variable, params))

export function withoutPasswords(params: Params): Params {
  // Without passwords the caller gets the very same object, not a copy.
  if (!hasPasswords(params)) return params
  // The default and the example in the binding can hold the password as well as the value can, so
  // all three are emptied. The variable itself stays, to be filled in again.
  const emptied = ({ binding, ...variable }: Params): Params => ({
    ...variable,
    value: '',
    defaultValue: '',
    ...(isRecord(binding) && { binding: { ...binding, exampleValue: '' } }),
  })
  const globalParams = variablesOf(params).map(variable =>
    isPassword(variable, params) ? emptied(variable) : variable,
  )
  return { ...params, globalParams }
}

/** A package comes without passwords, and its user has entered them since. */
export function withPasswordsOf(earlier: Params, params: Params): Params {
  // Passwords without any content are left out, as they have nothing to restore.
  const passwords = variablesOf(earlier).filter(variable => isPassword(variable, earlier) && secretOf(variable))
  if (passwords.length === 0) return params
  const globalParams = variablesOf(params)
  for (const password of passwords) {
    // The id decides, or the name where there is no id. A variable with an empty value is replaced
    // whole by the earlier one, a value that came with the new parameters wins, and a password
    // that is missing there is appended.
    const index = globalParams.findIndex(({ id, name }) => (id ?? name) === (password.id ?? password.name))
    if (index < 0) globalParams.push(password)
    else if (!globalParams[index]?.value) globalParams[index] = password
  }
  return { ...params, globalParams }
}

const secretOf = ({ value, defaultValue }: Params) => value || defaultValue

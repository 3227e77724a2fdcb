/*
 * Checks the rules behind the save and variable dialogs: how versions advance and compare, how an
 * input's control settings follow its type and default, and how edited inputs are merged back into
 * the variables.
 */
import { expect, it } from 'vitest'
import type { GlobalParam } from '../../../common/run-params'
import { compareVersions, incrementVersion } from './save-app/version'
import { inputConfigFor, withEditedInputs, withOptions, workingCopyOf } from './variables/variable-rules'

/**
 * The overrides go in before inputConfig is derived, so the settings fit the overridden type and
 * default.
 */
const variable = (id: string, more: Partial<GlobalParam> = {}): GlobalParam => {
  const param = { id, name: id, dataType: 'text' as const, defaultValue: '', value: '', varType: 'input', ...more }
  return { ...param, inputConfig: inputConfigFor(param) }
}

it.each([
  ['1.0', '1.0.1'],
  ['1.0.9', '1.0.10'],
  ['1.0.99', '1.1.0'],
  ['99.99.99', '100.0.0'],
])('follows version %s with %s', (version, next) => {
  expect(incrementVersion(version)).toBe(next)
  // Comparing as text would put 1.0.10 before 1.0.9, so this pair shows that the parts are
  // compared as numbers.
  expect([compareVersions(version, next), compareVersions(next, next)]).toEqual([-1, 0])
})

it("keeps a list's default among its choices", () => {
  const before = variable('a', { dataType: 'list', defaultValue: '["x","y"]' })
  const inputConfig = inputConfigFor({ ...before, defaultValue: '["z"]' }, before)
  expect(inputConfig).toMatchObject({ controlType: 'multi-select', options: ['x', 'y', 'z'] })
  expect(withOptions(workingCopyOf(before), ['y']).defaultValue).toBe('["y"]')
  expect(inputConfigFor({ name: 'b', dataType: 'number', defaultValue: '0' }, before)).toEqual({
    ...variable('a').inputConfig,
    controlType: 'number',
  })
})

it('stores the order of the settings dialog, and only the defaults that were changed in it', () => {
  const [a, b] = [variable('a'), variable('b')]
  const now = [{ ...a, defaultValue: '新的' }, b, variable('new'), variable('other', { varType: 'output' })]
  const stored = withEditedInputs(now, [
    { param: b, copy: { ...workingCopyOf(b), defaultValue: '改了' } },
    { param: a, copy: workingCopyOf(a) },
  ])
  // The output comes first, then b and a in the dialog's order, then the input the dialog didn't
  // have. The copy of a was left alone, so its newer default stays.
  expect(stored.map(({ id, value }) => id + value)).toEqual(['other', 'b改了', 'a新的', 'new'])
})

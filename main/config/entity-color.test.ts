import { expect, it } from 'vitest'
import { EntityColorSchema } from './entity-color'

const problems = (value: unknown) => EntityColorSchema.safeParse(value).error?.issues.map(issue => issue.message) ?? []

it.each([
  'accent',
  'foreground/0',
  'error/100',
  { light: '#EF4444' },
  { light: 'oklch(0.7 0.15 20 / 50%)', dark: 'rgb(1, 2, 3)' },
  { light: 'hsla(10, 20%, 30%, 0.5)' },
])('accepts the colour %j', value => {
  expect(problems(value)).toEqual([])
  expect(EntityColorSchema.parse(value)).toEqual(value)
})

it.each([
  ['error/101', ['Invalid color "error/101"']],
  ['Accent', ['Invalid color "Accent"']],
  ['accent/', ['Invalid color "accent/"']],
  [{ dark: '#000000' }, ['Custom color object requires a "light" field']],
  [{ light: '#EF44', dark: 5 }, ['Invalid "light" color "#EF44"', 'Invalid "dark" color "5"']],
  [5, ['Invalid color value (got number)']],
  [null, ['Invalid color value (got object)']],
  [[], ['Invalid color value (got object)']],
])('refuses %j with the reason', (value, expected) => {
  expect(problems(value)).toEqual(expected.map(text => expect.stringContaining(text)))
})

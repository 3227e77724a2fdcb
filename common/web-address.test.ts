import { expect, it } from 'vitest'
import { withScheme } from './web-address'

it.each([
  [' shop.example:8080/a', 'http://shop.example:8080/a'],
  ['https://shop.example', 'https://shop.example'],
  ['JavaScript://%0asteal()', 'http://JavaScript://%0asteal()'],
])('opens %s as %s', (typed, address) => expect(withScheme(typed)).toBe(address))

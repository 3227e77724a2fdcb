import { createRequire } from 'node:module'
import { expect, it } from 'vitest'
import { canonicalJson } from './canonical-json'

// Its types speak of a default export that it doesn't have.
const canonicalize: (value: unknown) => string = createRequire(import.meta.url)('canonicalize')

it('writes the same text as an independent implementation of the standard', () => {
  const value = { b: [1e21, -0, 0.1, null, { z: true, a: undefined }], B: '换\n行"', 10: {}, 9: [], '😀': 1, '～': 2 }
  expect(canonicalJson(value)).toBe(canonicalize(value))
})

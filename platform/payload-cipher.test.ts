/*
 * Checks the cipher both ways, against a fixed result, and with input it must refuse.
 */
import { expect, it } from 'vitest'
import { decryptBase64ToJson, encryptJsonToBase64 } from './payload-cipher'

/**
 * Key and iv are used as the bytes of their text, not decoded from hex: 32 and 16 characters.
 */
const key = '0123456789abcdef0123456789abcdef'
const iv = 'fedcba9876543210'

it.each([true, false])('gives back what was enciphered (without compression: %j)', noCompress => {
  const sealed = encryptJsonToBase64({ 标题: '值' }, key, iv, noCompress)
  // The same text with line breaks and the URL-safe alphabet, which must decipher alike.
  const otherForm = sealed.replace(/.{20}/g, '$&\n').replaceAll('+', '-').replaceAll('/', '_')
  for (const text of [sealed, otherForm]) expect(decryptBase64ToJson(text, key, iv, noCompress)).toBe('{"标题":"值"}')
  // Joined, the two results are empty only if both are.
  expect(encryptJsonToBase64('', key, iv, noCompress) + decryptBase64ToJson('', key, iv, noCompress)).toBe('')
})

it('speaks plain AES-256-CBC, which cloud and executor read', () => {
  // Without compression, the result depends on nothing but the cipher: five bytes are padded to
  // one block of 16.
  expect(encryptJsonToBase64('hello', key, iv, true)).toBe('Q2nyUtEfyLk1S2lwg4e9gQ==')
})

it('fails for a wrong pair or a damaged text', () => {
  expect(() => encryptJsonToBase64('x', 'short', iv)).toThrow('Invalid key length: expected 32 bytes')
  expect(() => encryptJsonToBase64('x', key, 'short')).toThrow('Invalid iv length: expected 16 bytes')
  // Four Base64 characters give three bytes, which is no whole block.
  expect(() => decryptBase64ToJson('abcd', key, iv)).toThrow()
})

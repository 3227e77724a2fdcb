import { createDecipheriv } from 'node:crypto'
import { expect, it } from 'vitest'
import { AESEncrypt } from './password-cipher'

const key = '0123456789abcdef0123456789abcdef'
const iv = 'fedcba9876543210'

it.each(['abcde', 'exactly-16-chars', '密码很长很长很长很长，超过一个块'])('enciphers %s', async password => {
  const sealed = await AESEncrypt(password, key, iv)
  const decipher = createDecipheriv('aes-256-cfb', key, iv)
  const padded = Buffer.concat([decipher.update(sealed, 'base64'), decipher.final()])
  expect(padded.length % 16).toBe(0)
  expect(padded.subarray(0, -(padded.at(-1) ?? 0)).toString()).toBe(password)
})

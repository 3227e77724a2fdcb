/*
 * Checks the three form schemas through the message a user would see first, then checks what
 * parsing hands on. Each schema has a valid sample, and a failing case overrides one field of it,
 * so the expected message can come from that field alone.
 */
import { expect, it } from 'vitest'
import type { z } from 'zod'
import { codeLoginRules, passwordLoginRules, registrationRules } from './account-rules'

/**
 * The password is a single space on purpose: it must pass, because passwords are not trimmed.
 */
const login = { email: '13800138000', password: ' ', remember: false }
const code = { phone: '13800138000', messageCode: '1' }
const registration = { username: '小王', email: 'wang@example.com', messageCode: '1', password: '123456' }

// The last column is the expected first message; undefined means that the values pass. `' 王 '`
// counts as one character after trimming and so falls below the minimum of two.
it.each<[z.ZodType, object, string | undefined]>([
  [passwordLoginRules, login, undefined],
  [passwordLoginRules, { ...login, email: 'wang@example.com' }, undefined],
  [passwordLoginRules, { ...login, email: '  ' }, '请输入手机号或者邮箱'],
  [passwordLoginRules, { ...login, email: '12800138000' }, '请输入有效的 11 位手机号或者邮箱'],
  [passwordLoginRules, { ...login, password: '' }, '请输入密码'],
  [codeLoginRules, { ...code, phone: '' }, '请输入手机号'],
  [codeLoginRules, { ...code, phone: '138001380001' }, '请输入有效的 11 位手机号，例如 13800138000'],
  [codeLoginRules, { ...code, messageCode: ' ' }, '请输入验证码'],
  [registrationRules, { ...registration, username: ' 王 ' }, '用户名长度为2-20个字符'],
  [registrationRules, { ...registration, username: '王'.repeat(21) }, '用户名长度为2-20个字符'],
  [registrationRules, { ...registration, email: 'wang@' }, '请输入有效的邮箱地址'],
  [registrationRules, { ...registration, password: '12345' }, '密码至少6位'],
])('case %#', (rules, values, message) => {
  expect(rules.safeParse(values).error?.issues[0]?.message).toBe(message)
})

it('hands on trimmed fields, and the password as it was typed', () => {
  expect(passwordLoginRules.parse({ ...login, email: ' 13800138000 ', password: ' a ' })).toEqual({
    ...login,
    password: ' a ',
  })
})

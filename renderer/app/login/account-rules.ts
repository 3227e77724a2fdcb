/*
 * Holds the validation schemas of the sign-in and registration forms, with the phone check they
 * share. Text fields are trimmed before their length is tested, so blanks count as empty and
 * submit handlers receive the trimmed text.
 */
import { z } from 'zod'

/**
 * A 1, a digit from 3 to 9, then nine more digits: 13800138000 passes, 12800138000 fails at its
 * second digit.
 */
const MOBILE_NUMBER = /^1[3-9]\d{9}$/

export const isMobileNumber = (text: string) => MOBILE_NUMBER.test(text)

const isEmail = (text: string) => z.email().safeParse(text).success

/** The first broken rule is the one that the field shows. Passwords are taken as they were typed. */
export const passwordLoginRules = z.object({
  email: z
    .string()
    .trim()
    .min(1, '请输入手机号或者邮箱')
    .refine(text => isMobileNumber(text) || isEmail(text), '请输入有效的 11 位手机号或者邮箱'),
  password: z.string().min(1, '请输入密码'),
  remember: z.boolean(),
})

export const codeLoginRules = z.object({
  phone: z.string().trim().min(1, '请输入手机号').refine(isMobileNumber, '请输入有效的 11 位手机号，例如 13800138000'),
  messageCode: z.string().trim().min(1, '请输入验证码'),
})

export const registrationRules = z.object({
  username: z.string().trim().min(2, '用户名长度为2-20个字符').max(20, '用户名长度为2-20个字符'),
  email: z.string().trim().min(1, '请输入邮箱').refine(isEmail, '请输入有效的邮箱地址'),
  messageCode: z.string().trim().min(1, '请输入验证码'),
  password: z.string().min(6, '密码至少6位'),
})

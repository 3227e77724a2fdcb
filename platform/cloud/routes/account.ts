/*
 * Answers sign-in, registration, requests for a message code, and what a signed-in user asks about
 * the account. A phone user signs in with a code and gets an account the first time, while an
 * email user registers with a code and then signs in by password. Passwords arrive enciphered and
 * pass through `decipherPassword` before they are compared or hashed. The limit on tries is shared
 * by all sign-ins that these routes serve.
 */
import { createDecipheriv } from 'node:crypto'
import { z } from 'zod'
import { currentUser, llmBootstrap, login, register, sendCode } from '../../../common/cloud/account'
import type { Inbox } from '../inbox'
import type { ModelGateway } from '../model-gateway'
import { type Account, type Accounts, profileOf } from '../records/accounts'
import { Refusal } from '../refusal'
import { noFields, openRoute, type Route, route } from '../route'
import type { CloudSettings } from '../settings'
import { TryLimit } from '../try-limit'

const phone = z
  .string()
  .trim()
  .regex(/^\+?\d{5,15}$/)
const email = z.string().trim().toLowerCase().pipe(z.email())
const messageCode = z.string().trim()
const SHORTEST_PASSWORD = 6
const MOST_PASSWORD_TRIES = 10
const PASSWORD_PAUSE_MINUTES = 10

/**
 * The literals tell the two forms apart: `loginType` 1 brings a message code, 2 a password with an
 * email or a phone.
 */
const Login = z.union([
  z.object({ loginType: z.literal(1), type: z.literal(1), phone, messageCode }),
  z.object({
    loginType: z.literal(2),
    type: z.literal(1),
    source: z.literal('actuator'),
    email: z.string().trim().toLowerCase().max(254).optional(),
    phone: z.string().trim().max(254).optional(),
    password: z.string(),
  }),
])

const Registration = z.object({
  loginType: z.literal(2),
  type: z.literal(2),
  username: z.string().trim().min(1),
  email,
  messageCode,
  password: z.string(),
})

const CodeRequest = z.union([z.object({ type: z.literal(1), phone }), z.object({ type: z.literal(2), email })])

export function accountRoutes(
  accounts: Accounts,
  inbox: Inbox,
  gateway: ModelGateway,
  settings: CloudSettings,
): Route[] {
  // The code is redeemed first, so if that throws, no account is looked up or made. A new user
  // with a number ending in 1234 is called 用户1234.
  const findByCode = (phone: string, messageCode: string): Account => {
    inbox.redeem(phone, messageCode)
    return accounts.find('phone', phone) ?? accounts.create({ phone, nickname: `用户${phone.slice(-4)}` })
  }

  // The pause is given in milliseconds: 10 minutes are 600,000.
  const passwordTries = new TryLimit(MOST_PASSWORD_TRIES, PASSWORD_PAUSE_MINUTES * 60_000)
  const findByPassword = async (by: 'phone' | 'email', address: string, enciphered: string): Promise<Account> => {
    // Counted before the slow comparison, or tries sent side by side would all get through.
    if (!passwordTries.take(address)) throw new Refusal(`密码错误次数过多，请${PASSWORD_PAUSE_MINUTES}分钟后再试。`)
    const account = await accounts.findByPassword(by, address, decipherPassword(enciphered, settings))
    if (account) {
      // A success clears the count, so earlier slips do not add up with later ones.
      passwordTries.forget(address)
      return account
    }
    throw new Refusal(by === 'phone' ? '账号或密码不正确。用手机号注册的账号请用验证码登录。' : '账号或密码不正确。')
  }

  return [
    openRoute(login, Login, async request => {
      // The email wins if both are given.
      const account =
        request.loginType === 1
          ? findByCode(request.phone, request.messageCode)
          : await findByPassword(
              request.email ? 'email' : 'phone',
              request.email || request.phone || '',
              request.password,
            )
      return profileOf(account, accounts.signIn(account))
    }),

    openRoute(register, Registration, async ({ username, email, messageCode, password }) => {
      const plain = decipherPassword(password, settings)
      // Checked before the message code is redeemed, so a password that is too short does not use
      // the code up.
      if (plain.length < SHORTEST_PASSWORD) throw new Refusal(`密码至少${SHORTEST_PASSWORD}位。`)
      inbox.redeem(email, messageCode)
      const hash = await accounts.hashPassword(plain)
      // Looked up after the slow hashing, with no `await` between this and `create`. Two
      // registrations running side by side thus cannot both find the address free.
      if (accounts.find('email', email)) throw new Refusal('这个邮箱已经注册，请直接登录。')
      accounts.create({ email, nickname: username, password: hash })
      return null
    }),

    openRoute(sendCode, CodeRequest, request => {
      // Only email is checked here, because a code for a phone serves sign-in, where an existing
      // account is welcome.
      if (request.type === 2 && accounts.find('email', request.email)) {
        throw new Refusal('这个邮箱已经注册，请直接登录。')
      }
      if (request.type === 1) inbox.send(request.phone, '登录')
      else inbox.send(request.email, '注册')
      // The toast speaks of phone and mailbox, and a web browser takes its time to start.
      return { note: '验证码会显示在浏览器的新窗口中，打开可能需要十几秒。' }
    }),

    route(currentUser, noFields, (_, account) => profileOf(account)),
    route(llmBootstrap, noFields, (_, account) => gateway.bootstrap(account)),
  ]
}

/** The padding is stripped by hand: this mode of the cipher has none of its own. */
function decipherPassword(enciphered: string, { accountKey, accountIv }: CloudSettings): string {
  const decipher = createDecipheriv('aes-256-cfb', accountKey, accountIv)
  const padded = Buffer.concat([decipher.update(Buffer.from(enciphered, 'base64')), decipher.final()])
  // The last byte tells the length of the padding. A 6-byte password is padded with 10 bytes of
  // value 10 to make 16. Empty input gives 0 and is refused below.
  const padding = padded.at(-1) ?? 0
  // Zero must be ruled out, because `subarray(-0)` would take the whole buffer instead of nothing.
  const isWhole = padded.length % 16 === 0 && padding >= 1 && padding <= 16
  if (!isWhole || !padded.subarray(-padding).every(byte => byte === padding)) {
    throw new Refusal('密码无法识别。请重新启动程序后再试。')
  }
  return padded.subarray(0, -padding).toString('utf8')
}

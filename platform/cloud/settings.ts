import { randomBytes } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { z } from 'zod'
import { cloudSettingsFile } from './settings-file'

const Provider = z.object({
  /** An endpoint that speaks the Messages API. */
  url: z.url({ protocol: /^https?$/ }),
  key: z.string().min(1),
  models: z.array(z.string().min(1)).min(1),
  /** How the endpoint wants its key: in the header "x-api-key", or as a bearer token. */
  auth: z.enum(['x-api-key', 'bearer']).default('x-api-key'),
})

const Settings = z.object({
  accountKey: z.string().length(32),
  accountIv: z.string().length(16),
  /** Signs the keys that the cloud hands out for its model gateway and its data service. */
  signingKey: z.string().min(32),
  provider: Provider.optional(),
})

/** The real model behind the gateway. */
export type ModelProvider = z.infer<typeof Provider>
export type CloudSettings = z.infer<typeof Settings>

/** Only the user can mend it, and no further start. */
export class WrongSettings extends Error {}

/** Reads the settings; the first start makes them. */
export function openSettings(folder: string, environment: NodeJS.ProcessEnv = process.env): CloudSettings {
  const file = cloudSettingsFile(folder)
  if (!existsSync(file)) writeFirst(file, folder)
  let found: unknown
  try {
    found = JSON.parse(readFileSync(file, 'utf8'))
  } catch {
    // The parser's own text quotes the file.
    throw new WrongSettings(`${file} 不是有效的 JSON，请检查后重新启动。`)
  }
  const settings = Settings.safeParse(found)
  if (!settings.success) {
    const places = settings.error.issues.map(issue => issue.path.join('.'))
    throw new WrongSettings(`${file} 中的设置不正确：${places.join('、')}`)
  }
  return { ...settings.data, provider: providerOf(environment) ?? settings.data.provider }
}

function writeFirst(file: string, folder: string): void {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const settings: CloudSettings = {
    accountKey: randomBytes(16).toString('hex'),
    accountIv: randomBytes(8).toString('hex'),
    signingKey: randomBytes(32).toString('hex'),
  }
  writeFileSync(`${file}.new`, `${JSON.stringify(settings, null, 2)}\n`, { mode: 0o600 })
  renameSync(`${file}.new`, file)
}

const PROVIDER_VARIABLES = {
  url: 'KORVANE_PROVIDER_URL',
  key: 'KORVANE_PROVIDER_KEY',
  models: 'KORVANE_PROVIDER_MODELS',
  auth: 'KORVANE_PROVIDER_AUTH',
} as const

/** These variables go before the file. The models stand in theirs with commas. */
function providerOf(environment: NodeJS.ProcessEnv): ModelProvider | undefined {
  const read = (field: keyof typeof PROVIDER_VARIABLES) => environment[PROVIDER_VARIABLES[field]]?.trim() || undefined
  const [url, key, names, auth] = [read('url'), read('key'), read('models'), read('auth')]
  if (!url && !key && !names && !auth) return undefined
  const models = (names ?? '').split(',').flatMap(name => name.trim() || [])
  const provider = Provider.safeParse({ url, key, models, auth })
  if (provider.success) return provider.data
  const wrong = new Set(provider.error.issues.map(({ path: [field] }) => PROVIDER_VARIABLES[field as 'url']))
  throw new WrongSettings(
    `连接模型服务需要同时设置地址、密钥和模型。这些环境变量缺少或不正确：${[...wrong].join('、')}。补全后重新启动，或全部去掉以使用练习模型。`,
  )
}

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

/** Reads the settings; the first start makes them. */
export function openSettings(folder: string, environment: NodeJS.ProcessEnv = process.env): CloudSettings {
  const file = cloudSettingsFile(folder)
  if (!existsSync(file)) writeFirst(file, folder)
  let found: unknown
  try {
    found = JSON.parse(readFileSync(file, 'utf8'))
  } catch {
    // The parser's own text quotes the file.
    throw new Error(`${file} 不是有效的 JSON，请检查后重新启动。`)
  }
  const settings = Settings.safeParse(found)
  if (!settings.success) {
    const places = settings.error.issues.map(issue => issue.path.join('.'))
    throw new Error(`${file} 中的设置不正确：${places.join('、')}`)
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

/** KORVANE_PROVIDER_URL, KORVANE_PROVIDER_KEY and KORVANE_PROVIDER_MODELS (with commas) go before the file. */
function providerOf(environment: NodeJS.ProcessEnv): ModelProvider | undefined {
  const { KORVANE_PROVIDER_URL: url, KORVANE_PROVIDER_KEY: key, KORVANE_PROVIDER_MODELS: names } = environment
  if (!url) return undefined
  const models = (names ?? '').split(',').flatMap(name => name.trim() || [])
  const provider = Provider.safeParse({ url, key, models, auth: environment.KORVANE_PROVIDER_AUTH || undefined })
  if (provider.success) return provider.data
  throw new Error('KORVANE_PROVIDER_URL、KORVANE_PROVIDER_KEY 和 KORVANE_PROVIDER_MODELS 需要一起正确设置。')
}

/*
 * Turns environment settings into one ready image provider. The name is settled first, then its
 * branch gathers the key, address and model, so a missing key or an unknown name fails here,
 * before any provider is built. All settings pass through one local helper, which hands
 * firstSetting the names in order of preference.
 */
import { environmentWithSecrets } from '../../../platform/own-secrets'
import { firstSetting } from './hosted-services'
import { type ImageProvider, OfficialImageGenerationError } from './image-provider'
import { createMockImageGenerationProvider } from './mock-images'
import { createOpenAIImageGenerationProvider } from './openai-images'
import { createQwenImageGenerationProvider } from './qwen-images'

const DEFAULT_OPENAI_IMAGE_MODEL = 'gpt-image-1'
const DEFAULT_OPENAI_BASE_URL = 'https://api.openai.com/v1'
const DEFAULT_QWEN_IMAGE_MODEL = 'qwen-image-2.0-pro'

/** The provider that DRELLIS_IMAGE_PROVIDER names. Fails when it lacks its key or address. */
export function resolveOfficialImageGenerationProvider(environment = environmentWithSecrets()): ImageProvider {
  const setting = (...names: string[]) => firstSetting(environment, ...names)
  const name = setting('DRELLIS_IMAGE_PROVIDER').toLowerCase()
  const model = setting('DRELLIS_IMAGE_MODEL')
  switch (name) {
    // With no name set the choice is Qwen. The error below reports `qwen` whichever of these
    // aliases was given.
    case '':
    case 'qwen':
    case 'wan':
    case 'dashscope':
    case 'aliyun-maas': {
      const apiKey = setting('DRELLIS_IMAGE_API_KEY', 'DASHSCOPE_API_KEY', 'DEFAULT_QWEN_IMAGE_API_KEY')
      const endpoint = setting('DRELLIS_IMAGE_BASE_URL', 'DASHSCOPE_BASE_URL', 'DEFAULT_QWEN_IMAGE_ENDPOINT')
      if (!apiKey || !endpoint) throw new OfficialImageGenerationError('unavailable', { provider: 'qwen' })
      return createQwenImageGenerationProvider({ apiKey, model: model || DEFAULT_QWEN_IMAGE_MODEL, endpoint })
    }
    case 'openai': {
      const apiKey = setting('OPENAI_API_KEY')
      if (!apiKey) throw new OfficialImageGenerationError('unavailable', { provider: name })
      // Unlike the Qwen branch this one has a default address, so only the key is required.
      const baseUrl = setting('DRELLIS_IMAGE_BASE_URL', 'OPENAI_BASE_URL') || DEFAULT_OPENAI_BASE_URL
      return createOpenAIImageGenerationProvider({
        apiKey,
        model: model || DEFAULT_OPENAI_IMAGE_MODEL,
        baseUrl: baseUrl.replace(/\/+$/, ''),
      })
    }
    case 'mock':
      return createMockImageGenerationProvider()
    default:
      throw new OfficialImageGenerationError('unavailable', { provider: name })
  }
}

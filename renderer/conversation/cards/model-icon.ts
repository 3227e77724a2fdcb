// Pictures of the model families, found by the names that connections give their models.

/** Other names of a family than the one its picture file has. */
const MODEL_ICON_ALIASES: Record<string, readonly string[]> = {
  claude: ['anthropic'],
  gemini: ['google', 'bard'],
  grok: ['xai', 'x-ai'],
  kimi: ['moonshot'],
  minimax: ['mini-max'],
  openai: ['gpt', 'chatgpt', 'o1', 'o3', 'o4'],
  qwen: ['qwq', 'qvq', 'tongyi', '通义', '千问'],
  zhipuai: ['zhipu', 'chatglm', 'glm', '智谱'],
}

const MODEL_ICON_DISPLAY_NAMES: Record<string, string> = {
  claude: 'Claude',
  deepseek: 'DeepSeek',
  gemini: 'Gemini',
  grok: 'Grok',
  kimi: 'Kimi',
  minimax: 'MiniMax',
  openai: 'OpenAI',
  qwen: 'Qwen',
  zhipuai: 'Zhipu AI',
}

export interface ModelIcon {
  key: string
  name: string
  /** The picture's address. */
  src: string
}

export const getIconKey = (path: string): string =>
  path
    .slice(path.lastIndexOf('/') + 1)
    .toLowerCase()
    .replace(/\.svg$/, '')

export const toDisplayName = (key: string): string =>
  MODEL_ICON_DISPLAY_NAMES[key] ??
  key.replace(/(^|-)(.)/g, (_, before: string, letter: string) => before + letter.toUpperCase())

const pictures = import.meta.glob<string>('./model-icons/*.svg', { eager: true, import: 'default', query: '?url' })

/** The longest key first, so that a model which names two families gets the more telling one. */
export const MODEL_ICON_DEFINITIONS: readonly (ModelIcon & { aliases: readonly string[] })[] = Object.entries(pictures)
  .flatMap(([path, src]) => {
    const key = getIconKey(path)
    const aliases = [...new Set([key, ...(MODEL_ICON_ALIASES[key] ?? [])])]
    return key ? [{ key, name: toDisplayName(key), src, aliases }] : []
  })
  .sort((a, b) => b.key.length - a.key.length || (a.key < b.key ? -1 : 1))

export const normalizeModelName = (model: string): string => model.trim().toLowerCase()

/** Both texts are normalised. "gpt-4" and "gpt4" belong to "gpt", "gptx" doesn't. */
export const matchesAlias = (model: string, alias: string): boolean =>
  model === alias || (model.startsWith(alias) && /^[-/_:.\d]/.test(model.slice(alias.length)))

export function getModelIcon(model: string): ModelIcon | undefined {
  const name = normalizeModelName(model)
  const candidates = [name, ...name.split(/[\s/]+/)].filter(Boolean)
  const found = MODEL_ICON_DEFINITIONS.find(({ aliases }) =>
    candidates.some(candidate => aliases.some(alias => matchesAlias(candidate, alias))),
  )
  return found && { key: found.key, name: found.name, src: found.src }
}

export interface OfficialSelectableTool {
  slug: string
  displayName: string
  description: string
  category: string
  toolServerKey: string
  toolNames: readonly string[]
}

export const OFFICIAL_IMAGE_GENERATION_SLUG = 'image_generation'
export const OFFICIAL_IMAGE_GENERATION_SERVER_KEY = 'official-image-generation'
export const OFFICIAL_IMAGE_GENERATION_TOOL_NAME = 'official_image_generate'
export const OFFICIAL_WEB_SEARCH_SERVER_KEY = 'official-web-search'

/** The product's own tools that the user switches on for a single message. */
export const OFFICIAL_SELECTABLE_TOOLS: readonly OfficialSelectableTool[] = [
  {
    slug: OFFICIAL_IMAGE_GENERATION_SLUG,
    displayName: '图片生成',
    description: '根据文字提示生成图片',
    category: 'media',
    toolServerKey: OFFICIAL_IMAGE_GENERATION_SERVER_KEY,
    toolNames: [OFFICIAL_IMAGE_GENERATION_TOOL_NAME],
  },
]

export const OFFICIAL_SELECTABLE_MCP_SERVER_KEYS = OFFICIAL_SELECTABLE_TOOLS.map(tool => tool.toolServerKey)
export const OFFICIAL_ALWAYS_ON_MCP_SERVER_KEYS = [OFFICIAL_WEB_SEARCH_SERVER_KEY]
export const OFFICIAL_MCP_SERVER_KEYS = [...OFFICIAL_SELECTABLE_MCP_SERVER_KEYS, ...OFFICIAL_ALWAYS_ON_MCP_SERVER_KEYS]

/** The tool servers of the product itself. They are no sources, and no source may take their names. */
export const BUILT_IN_MCP_SERVER_KEYS: readonly string[] = ['session', 'workspace', ...OFFICIAL_MCP_SERVER_KEYS]

export const isBuiltInMcpServer = (serverKey: string): boolean => BUILT_IN_MCP_SERVER_KEYS.includes(serverKey)
export const isOfficialMcpServerKey = (serverKey: string): boolean => OFFICIAL_MCP_SERVER_KEYS.includes(serverKey)

/** Whether an agent's tool, such as "mcp__official-web-search__search", belongs to the product. */
export function isOfficialMcpToolName(toolName: string): boolean {
  const [prefix, serverKey = ''] = toolName.split('__')
  return prefix === 'mcp' && isOfficialMcpServerKey(serverKey)
}

export const getOfficialSelectableTool = (slug: string): OfficialSelectableTool | undefined =>
  OFFICIAL_SELECTABLE_TOOLS.find(tool => tool.slug === slug)

export const isOfficialSelectableToolSlug = (slug: string): boolean => getOfficialSelectableTool(slug) !== undefined

/** The known slugs among what a page sent, each once. */
export function normalizeOfficialToolSlugs(slugs?: readonly unknown[]): string[] {
  const trimmed = (slugs ?? []).map(slug => (typeof slug === 'string' ? slug.trim() : ''))
  return [...new Set(trimmed)].filter(isOfficialSelectableToolSlug)
}

export function getOfficialSelectableToolsForSlugs(slugs?: readonly unknown[]): OfficialSelectableTool[] {
  const selected = normalizeOfficialToolSlugs(slugs)
  return selected.flatMap(slug => getOfficialSelectableTool(slug) ?? [])
}

/** For the model: when to ask for the parameters of a picture, and what not to talk about afterwards. */
export const OFFICIAL_IMAGE_GENERATION_AI_GUIDANCE = [
  '图片生成参数指引：',
  '当前会话首次生成图片时，如果用户没有明确给出生成参数，先用一个简短问题确认画幅或尺寸、数量以及是否开启提示词智能改写，不要立即调用工具。',
  '建议默认值为 2048×2048、1 张、开启提示词智能改写、不添加水印。用户回复“默认”即可采用这些值。',
  '后续生成时，如果用户没有重新指定参数，根据当前会话历史复用最近一次确认的设置；没有可复用设置时才使用默认值。',
  '反向提示词和随机种子是可选高级参数，用户未提出时无需逐项追问。',
  '工具成功后的最终回复只需说明图片已生成并可在工作区查看。除非用户明确询问，不得主动提及图片生成的供应商、模型名称、分辨率或参数策略（例如提示词智能改写、随机种子、水印）。',
].join('')

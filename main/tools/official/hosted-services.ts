import { trimOptional } from '../text-values'

/**
 * The hosted services behind the official tools. Whoever deploys the program sets their addresses and keys:
 *
 * - DASHSCOPE_WEB_SEARCH_MCP_URL, DEFAULT_DASHSCOPE_API_KEY: the web search, an MCP server
 * - DEFAULT_QWEN_IMAGE_ENDPOINT, DEFAULT_QWEN_IMAGE_API_KEY: the image generation
 *
 * The other variables belong to the user and go first. This gives the value of the first one that holds more than
 * blanks, and an empty text when none does.
 */
export const firstSetting = (environment: NodeJS.ProcessEnv, ...names: string[]): string =>
  names.map(name => trimOptional(environment[name])).find(Boolean) ?? ''

import { BUILT_IN_TOOLS } from './index'
import type { BuiltInToolInfo } from './tool-types'

/** The build puts the finished list in this module's place: a start without the tools themselves is much faster. */
export const TOOL_LIST: readonly BuiltInToolInfo[] = BUILT_IN_TOOLS.map(({ run: _, ...info }) => info)

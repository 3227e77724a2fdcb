import { isBuiltInMcpServer } from '../../../common/official-tools'
import { placeInRoom } from '../../../platform/agent-program/room'
import type { Room } from '../../../platform/agent-sdk/types'
import type { ToolInput } from '../../permissions/checks/check-types'

const PATH_FIELD = /^(?:paths?|planPath|sourcePath|inputFiles|attachments)$/

/** The application's own tools run in this process, which sees other temporary files than the agent. */
export function inputInRoom(toolName: string, input: ToolInput, room: Room | undefined): ToolInput {
  const [prefix, server = ''] = toolName.split('__')
  return room && prefix === 'mcp' && isBuiltInMcpServer(server)
    ? mapPaths(input, path => placeInRoom(path, room))
    : input
}

function mapPaths(input: ToolInput, placeOf: (path: string) => string): ToolInput {
  const map = (value: unknown, isPath: boolean): unknown => {
    if (typeof value === 'string') return isPath && value.startsWith('/') ? placeOf(value) : value
    if (Array.isArray(value)) return value.map(entry => map(entry, isPath))
    return typeof value === 'object' && value !== null ? mapPaths({ ...value }, placeOf) : value
  }
  return Object.fromEntries(Object.entries(input).map(([name, value]) => [name, map(value, PATH_FIELD.test(name))]))
}

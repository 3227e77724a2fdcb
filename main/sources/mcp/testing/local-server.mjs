// A local MCP server: local-server.mjs <file that gets its process id> [stay] [chat]
// With "stay" it goes on when its input has ended, with "chat" it prints a lot during a call.
import { appendFileSync } from 'node:fs'
import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js'
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js'

const [pidFile, ...options] = process.argv.slice(2)
appendFileSync(pidFile, `${process.pid}\n`)
if (options.includes('stay')) setInterval(() => {}, 60_000)

console.log('ready')
const server = new Server({ name: 'local', version: '1.0.0' }, { capabilities: { tools: {} } })
server.setRequestHandler(ListToolsRequestSchema, () => ({
  tools: [{ name: 'read__environment', inputSchema: { type: 'object', properties: { names: { type: 'array' } } } }],
}))
server.setRequestHandler(CallToolRequestSchema, ({ params }) => {
  if (options.includes('chat')) console.log('Still at work\n'.repeat(2_000))
  return { content: params.arguments.names.map(name => ({ type: 'text', text: process.env[name] ?? '-' })) }
})
await server.connect(new StdioServerTransport())

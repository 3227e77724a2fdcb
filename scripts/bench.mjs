// `npm run bench [name …]`: measures what users feel and prints each line beside its limit.
import { readdirSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { createServer } from 'vite'
import { build } from './build.mjs'
import { markdownText } from './markdown-text.mjs'

const root = resolve(dirname(fileURLToPath(import.meta.url)), '..')
const wanted = process.argv.slice(2)
// Else Vite sets "development", and a page that a measurement builds gets the slow React.
process.env.NODE_ENV = 'production'
// No measurement installs a connector's program.
process.env.KORVANE_CONNECTOR_PREPARE = '0'
await build()

// It stays open: most measurements load more modules while they run.
const vite = await createServer({
  root,
  configFile: false,
  logLevel: 'error',
  appType: 'custom',
  plugins: [markdownText()],
  server: { middlewareMode: true, ws: false, watch: null },
  optimizeDeps: { noDiscovery: true },
})

for (const file of readdirSync(join(root, 'bench')).sort()) {
  if (wanted.length > 0 && !wanted.some(name => file.includes(name))) continue
  const module = await vite.ssrLoadModule(join(root, 'bench', file))
  const measure = Object.entries(module).find(([name]) => name.startsWith('measure'))?.[1]
  if (!measure) continue
  for (const { name, value, limit, unit } of await measure()) {
    const figure = `${value >= 100 ? Math.round(value) : value.toFixed(2)} ${unit}`
    console.log(`${value <= limit ? 'ok  ' : 'OVER'}  ${name.padEnd(64)} ${figure.padStart(12)}   (limit ${limit})`)
  }
}
process.exit(0)

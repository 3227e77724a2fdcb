// `npm start`: builds what changed and opens the program.
import { spawn } from 'node:child_process'
import { dirname, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build } from './build.mjs'

const root = resolve(dirname(fileURLToPath(import.meta.url)), '..')
await build()

const program = spawn(process.execPath, [resolve(root, 'dist/main/index.js'), ...process.argv.slice(2)], {
  stdio: 'inherit',
})
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => program.kill(signal))
program.on('exit', code => process.exit(code ?? 1))

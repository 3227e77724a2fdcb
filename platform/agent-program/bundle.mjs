// Builds the agent program and what is loaded before it. Each stands alone: it needs no node_modules.
import { dirname, join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build } from 'vite'
import { markdownText } from '../../scripts/markdown-text.mjs'

const here = dirname(fileURLToPath(import.meta.url))

export const PROGRAM_FILE = 'scripts/claude-agent-cli.mjs'
export const INTERCEPTOR_FILE = 'packages/shared/src/unified-network-interceptor.mjs'

export async function bundleAgentProgram(outDir) {
  await build({
    configFile: false,
    root: resolve(here, '../..'),
    logLevel: 'warn',
    publicDir: false,
    plugins: [markdownText()],
    ssr: { target: 'node', noExternal: true },
    build: {
      ssr: true,
      target: 'node20',
      outDir,
      emptyOutDir: false,
      minify: false,
      rolldownOptions: {
        input: {
          [PROGRAM_FILE]: join(here, 'main.ts'),
          [INTERCEPTOR_FILE]: join(here, 'unified-network-interceptor.ts'),
        },
        output: { format: 'esm', entryFileNames: '[name]', chunkFileNames: 'scripts/agent-program/[name]-[hash].mjs' },
      },
    },
  })
}

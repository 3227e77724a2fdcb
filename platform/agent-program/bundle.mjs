// Builds the agent program and what is loaded before it. Each stands alone: it needs no node_modules.
import { dirname, join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build, normalizePath, runnerImport } from 'vite'
import { markdownText } from '../../scripts/markdown-text.mjs'

const here = dirname(fileURLToPath(import.meta.url))

/**
 * Also the key of this entry in the build's input: with entryFileNames set to '[name]' the key
 * becomes the path below outDir, so it has to carry folders and extension.
 */
export const PROGRAM_FILE = 'scripts/claude-agent-cli.mjs'
export const INTERCEPTOR_FILE = 'packages/shared/src/unified-network-interceptor.mjs'

/** Makes the list of the program's tools now, and not at every start. */
function finishedToolList() {
  // Vite gives module ids with forward slashes on Windows too. Without normalizing, the comparison
  // in load would fail there.
  const file = normalizePath(join(here, 'tools/tool-list.ts'))
  return {
    name: 'finished-tool-list',
    enforce: 'pre',
    // Returning undefined leaves a module to the usual loading. The list itself is run during the
    // build and becomes its value as JSON, so TOOL_LIST is the only export that stays, and a
    // function inside it would be lost.
    async load(id) {
      if (id !== file) return undefined
      const { module } = await runnerImport(file, { configFile: false, logLevel: 'warn' })
      return `export const TOOL_LIST = ${JSON.stringify(module.TOOL_LIST)}`
    },
  }
}

export async function bundleAgentProgram(outDir) {
  await build({
    configFile: false,
    root: resolve(here, '../..'),
    logLevel: 'warn',
    publicDir: false,
    plugins: [markdownText(), finishedToolList()],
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

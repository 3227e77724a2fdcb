// Builds what changed since the last build. Each target remembers the state of the folders it is made from.
import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { findSystemGit, packageSystemGit, realExecutable } from './package-system-git.mjs'

const root = resolve(dirname(fileURLToPath(import.meta.url)), '..')
const dist = join(root, 'dist')
const stampFile = join(dist, 'stamps.json')

// Programs that run on Node.
const nodeEntries = {
  'main/index': 'main/index.ts',
  'main/database-copy': 'main/store/rescue/database-copy.ts',
  'main/document-worker': 'main/knowledge/extraction/document-worker.ts',
  'main/knowledge-thread': 'main/knowledge/knowledge-thread.ts',
  'main/pdf-page-worker': 'main/content/rendering/pdf-page-worker.ts',
  'executor/index': 'platform/executor/main.ts',
  'chrome-keeper/index': 'platform/chrome/keeper/main.ts',
  'cloud/index': 'platform/cloud/index.ts',
  'dingtalk/index': 'platform/dingtalk/testing/terminal-chat.ts',
}

// Packages that the main process loads at its start. In one piece they load many times faster than as hundreds of files.
const bundled = [
  '@eslint-community/regexpp',
  '@modelcontextprotocol/sdk',
  'ajv',
  'ajv-formats',
  'content-type',
  'decode-ico',
  'eventsource-parser',
  'fast-deep-equal',
  'fast-uri',
  'json-schema-traverse',
  'pkce-challenge',
  'ws',
  'yaml',
  'zod',
  'zod-to-json-schema',
]

// One Chinese letter makes V8 keep and read the whole script at two bytes a letter, so all are written as escapes.
const charset = 'ascii'

const shared = ['common', 'locales', 'scripts/build.mjs', 'package-lock.json']
const targets = {
  node: { sources: [...shared, 'platform', 'main'], build: buildNodePrograms },
  git: {
    get sources() {
      return [
        'scripts/package-system-git.mjs',
        'main/content/git/runtime-inventory.ts',
        realExecutable(findSystemGit()),
      ]
    },
    // The main process doesn't start without it.
    comesWith: 'node',
    output: 'resources/git/runtime-manifest.json',
    build: () => packageSystemGit(join(root, 'resources')),
  },
  agentProgram: {
    sources: [
      ...shared,
      'platform/agent-program',
      'platform/agent-sdk',
      'platform/proxy',
      'platform/journal',
      'platform/document-worker.ts',
      'platform/front-matter.ts',
      'platform/sha256.ts',
    ],
    build: buildAgentProgram,
  },
  bridge: { sources: [...shared, 'platform/desktop-shell', 'bridge'], build: buildBridge },
  picker: { sources: [...shared, 'platform/element-picker'], build: buildPicker },
  pages: { sources: [...shared, 'renderer'], build: buildPages },
}

async function buildNodePrograms(vite, plugins) {
  await vite.build({
    ...plugins,
    ssr: { target: 'node', noExternal: bundled },
    build: {
      ssr: true,
      target: 'node20',
      outDir: dist,
      emptyOutDir: false,
      sourcemap: true,
      minify: false,
      rolldownOptions: {
        input: Object.fromEntries(Object.entries(nodeEntries).map(([name, source]) => [name, join(root, source)])),
        output: {
          format: 'esm',
          charset,
          comments: { jsdoc: false },
          entryFileNames: '[name].js',
          chunkFileNames: 'chunks/[name]-[hash].js',
        },
      },
    },
  })
}

// The agent program and what is loaded before it stand alone, where the agent backend looks for them.
async function buildAgentProgram() {
  const { bundleAgentProgram } = await import('../platform/agent-program/bundle.mjs')
  await bundleAgentProgram(dist)
}

async function buildBridge(vite, plugins) {
  await vite.build({
    ...plugins,
    build: {
      target: 'chrome120',
      outDir: join(dist, 'bridge'),
      emptyOutDir: true,
      minify: false,
      lib: {
        entry: join(root, 'bridge/index.ts'),
        formats: ['iife'],
        name: 'korvaneBridge',
        fileName: () => 'index.js',
      },
    },
  })
}

// The extension, and beside it the same picker for a Chrome that takes no extension.
async function buildPicker(vite, plugins) {
  const source = join(root, 'platform/element-picker')
  const extension = join(dist, 'extensions/chrome-extension')
  const scripts = { 'content-script': extension, 'service-worker': extension, injected: dirname(extension) }
  for (const [name, outDir] of Object.entries(scripts)) {
    const entry = join(source, `in-browser/${name}.ts`)
    const lib = { entry, formats: ['iife'], name: 'korvanePicker', fileName: () => `${name}.js` }
    await vite.build({ ...plugins, build: { target: 'chrome120', outDir, emptyOutDir: false, minify: false, lib } })
  }
  writeFileSync(join(extension, 'manifest.json'), readFileSync(join(source, 'manifest.json')))
}

async function buildPages(vite, plugins) {
  // Whoever builds may be a test, with an environment of its own. The pages are for people, in React's fast form.
  const { NODE_ENV } = process.env
  process.env.NODE_ENV = 'production'
  const pagePlugins = (await import(pathToFileURL(join(root, 'renderer/vite-plugins.mjs')).href)).default()
  await vite.build({
    ...plugins,
    plugins: [...plugins.plugins, ...pagePlugins],
    root: join(root, 'renderer'),
    build: {
      target: 'chrome120',
      outDir: join(dist, 'pages'),
      emptyOutDir: true,
      chunkSizeWarningLimit: 5000,
      rolldownOptions: {
        output: { charset },
        // Packages leave directives such as "use no memo" for tools that aren't used here.
        onLog(level, entry, print) {
          if (entry.code !== 'MODULE_LEVEL_DIRECTIVE' || !entry.message.includes('node_modules')) print(level, entry)
        },
      },
    },
  })
  if (NODE_ENV === undefined) delete process.env.NODE_ENV
  else process.env.NODE_ENV = NODE_ENV
}

function stateOf(sources) {
  const hash = createHash('sha1')
  const visit = path => {
    if (!existsSync(path)) return
    const info = statSync(path)
    if (!info.isDirectory()) {
      hash.update(`${path}\0${info.size}\0${info.mtimeMs}\n`)
      return
    }
    for (const name of readdirSync(path).sort()) if (!/\.test\.tsx?$/.test(name)) visit(join(path, name))
  }
  for (const source of sources) visit(resolve(root, source))
  return hash.digest('hex')
}

/** Several tests may ask at once; the first builds, the others wait for it. */
export async function build(options = {}) {
  // `npm test` has built everything, and nothing may be replaced under a running journey.
  if (process.env.KORVANE_IS_BUILT) return
  // Whoever only uses the program may not be allowed to write here, not even a lock.
  if (findStale(options).length === 0) return
  mkdirSync(dist, { recursive: true })
  const release = await lock()
  try {
    await buildStale(options)
  } finally {
    release()
  }
}

async function lock() {
  const folder = join(dist, 'build.lock')
  for (;;) {
    try {
      mkdirSync(folder)
      return () => rmSync(folder, { recursive: true, force: true })
    } catch (error) {
      if (['EACCES', 'EROFS'].includes(error.code)) throw error
      // Left behind by a build that was killed.
      if (Date.now() - statSync(folder, { throwIfNoEntry: false })?.mtimeMs > 120_000)
        rmSync(folder, { recursive: true, force: true })
      await new Promise(done => setTimeout(done, 50))
    }
  }
}

function findStale({ only }) {
  const stamps = readStamps()
  return Object.entries(targets)
    .filter(([name, { comesWith }]) => !only || only.includes(name) || only.includes(comesWith))
    .map(([name, target]) => ({ name, target, state: stateOf(target.sources) }))
    .filter(({ name, state, target: { output = 'dist' } }) => stamps[name] !== state || !existsSync(join(root, output)))
}

const readStamps = () => (existsSync(stampFile) ? JSON.parse(readFileSync(stampFile, 'utf8')) : {})

async function buildStale(options) {
  const stale = findStale(options)
  if (stale.length === 0) return
  const stamps = readStamps()
  const vite = await import('vite')
  const { markdownText } = await import('./markdown-text.mjs')
  const plugins = { configFile: false, root, logLevel: 'warn', publicDir: false, plugins: [markdownText()] }
  for (const { name, target, state } of stale) {
    const start = performance.now()
    if (name === 'node') rmSync(join(dist, 'chunks'), { recursive: true, force: true })
    await target.build(vite, plugins)
    stamps[name] = state
    writeFileSync(stampFile, JSON.stringify(stamps))
    console.log(`built ${name} in ${Math.round(performance.now() - start)} ms`)
  }
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const only = process.argv.slice(2)
  await build({ only: only.length > 0 ? only : undefined })
}

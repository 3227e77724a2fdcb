/*
 * Reads the program's source text and checks which modules import which. One rule, a function of
 * two paths relative to the root, decides whether an import is allowed, and the first test applies
 * it to each relative import it finds. The second test keeps the list of floors complete, which
 * that rule depends on. The third follows static imports from the entry files to learn which
 * packages load at startup.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join, relative, resolve } from 'node:path'
import { expect, it } from 'vitest'

const root = resolve(import.meta.dirname, '..')
const pages = [
  'ui',
  'shell',
  'rich-content',
  'conversation',
  'market',
  'chat',
  'partners',
  'flow-editor',
  'settings',
  'app',
]
/**
 * Positions 4 to 8, from market to settings. These are siblings that mostly may not import each
 * other, so a new entry in the list above can shift this range.
 */
const pageFolders = new Set(pages.slice(4, 9))
/** The folders of main/ from the roof down. Each imports only from those after it. */
const floors = [
  'index.ts',
  'shell',
  'ipc',
  'role-templates',
  'partners',
  'workflows',
  'apps',
  'content',
  'sessions',
  'agent',
  'tools',
  'knowledge',
  'digital-humans',
  'permissions',
  'sources',
  'environments',
  'cloud',
  'account',
  'desktop',
  'config',
  'store',
  'logging',
]

function mayImport(from: string, to: string): boolean {
  const [fromTop = '', fromFolder = ''] = from.split('/')
  const [toTop = '', toFolder = ''] = to.split('/')
  if (toTop === 'common' || toTop === 'locales' || toTop === 'resources') return true
  if (fromTop === 'common' || fromTop === 'locales') return fromTop === toTop
  if (fromTop === 'platform') return toTop === 'platform'
  // A smaller index is a higher floor: ipc may import store, but store may not import ipc. A
  // folder missing from the list gets -1 and would pass as the topmost one.
  if (fromTop === 'main' && toTop === 'main') return floors.indexOf(fromFolder) <= floors.indexOf(toFolder)
  if (fromTop === 'main') return toTop === 'platform'
  if (fromTop === 'bridge') return toTop === 'bridge' || to === 'platform/desktop-shell/bridge'
  // Beyond this line both paths lie in renderer/.
  if (fromTop !== 'renderer' || toTop !== 'renderer') return fromTop === toTop
  if (fromFolder === toFolder || from === 'renderer/shell/lazy-pages.ts') return true
  if (pageFolders.has(fromFolder) && pageFolders.has(toFolder))
    return to === 'renderer/market/index' && (fromFolder === 'chat' || fromFolder === 'partners')
  // Here the order is reversed: pages runs from the foundation up, so the target must stand
  // earlier in the list.
  return pages.indexOf(toFolder) < pages.indexOf(fromFolder)
}

it('lets folders import only downwards', () => {
  const breaches: string[] = []
  for (const top of ['common', 'locales', 'platform', 'main', 'bridge', 'renderer']) {
    for (const file of readdirSync(join(root, top), { recursive: true, encoding: 'utf8' })) {
      if (!/\.tsx?$/.test(file) || /\.test\.tsx?$|(^|\/)testing\//.test(file)) continue
      const path = join(root, top, file)
      // Catches static, bare and dynamic imports, but only specifiers that begin with a dot.
      // Packages don't concern this test.
      for (const [, specifier = ''] of readFileSync(path, 'utf8').matchAll(
        /(?:from|import)\s*\(?\s*['"](\.[^'"]+)['"]/g,
      )) {
        const from = relative(root, path)
        const to = relative(root, resolve(dirname(path), specifier))
        if (!mayImport(from, to)) breaches.push(`${from} imports ${to}`)
      }
    }
  }
  expect(breaches).toEqual([])
})

it('knows the floor of everything in main/', () => {
  expect(readdirSync(join(root, 'main')).filter(name => !floors.includes(name))).toEqual([])
})

it('loads no package but SQLite before Chromium is started', () => {
  const files = new Set(['main/index.ts', 'main/shell/bootstrap-app.ts'].map(file => join(root, file)))
  const packages: string[] = []
  // A Set being iterated also visits what is added meanwhile, and ignores duplicates. So the loop
  // reaches everything imported indirectly and still ends when imports form a circle.
  for (const file of files) {
    for (const [, specifier = ''] of readFileSync(file, 'utf8').matchAll(
      /^(?:import|export) (?!type )[^'=(]*?from '([^']+)'/gm,
    )) {
      // Specifiers carry no extension except .mjs, so "./a" becomes "./a.ts" while "./b.mjs" stays
      // as it is.
      if (specifier.startsWith('.')) files.add(resolve(dirname(file), specifier.replace(/(?<!\.mjs)$/, '.ts')))
      else if (!specifier.startsWith('node:')) packages.push(`${relative(root, file)} loads ${specifier}`)
    }
  }
  expect(packages).toEqual(['platform/desktop-shell/chromium/instance-lock.ts loads better-sqlite3'])
})

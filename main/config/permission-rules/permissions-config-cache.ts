import { debug } from '../../logging/debug-logger'
import { compileRules } from './compile-rules'
import {
  getBundledDefaultPermissionsPath,
  getWorkspacePermissionsPath,
  loadDefaultPermissions,
  loadSourcePermissionsConfig,
  loadWorkspacePermissionsConfig,
  type NormalizedPermissions,
} from './rule-sets'
import { type MergedPermissionsConfig, SAFE_MODE_CONFIG } from './safe-mode-config'

export type { MergedPermissionsConfig }

export interface PermissionsContext {
  workspaceRootPath: string
  activeSourceSlugs?: readonly string[]
}

/** Every tool call asks for its session's rules, so they are read and compiled once for each set of sources. */
export class PermissionsConfigCache {
  private readonly merged = new Map<string, MergedPermissionsConfig>()
  private readonly layers = new Map<string, NormalizedPermissions | null>()

  getMergedConfig({ workspaceRootPath, activeSourceSlugs = [] }: PermissionsContext): MergedPermissionsConfig {
    const slugs = [...activeSourceSlugs].sort()
    const key = `${workspaceRootPath}::${slugs.join(',')}`
    const config = this.merged.get(key) ?? this.merge(workspaceRootPath, slugs)
    this.merged.set(key, config)
    return config
  }

  invalidateWorkspace(workspaceRootPath: string): void {
    debug(`[Permissions] Invalidating workspace config: ${workspaceRootPath}`)
    this.layers.delete(workspaceRootPath)
    for (const key of this.merged.keys()) {
      if (key.startsWith(`${workspaceRootPath}::`)) this.merged.delete(key)
    }
  }

  clear(): void {
    this.merged.clear()
    this.layers.clear()
  }

  /** Layers only add to one another, in a fixed order: defaults, workspace, sources by slug. */
  private merge(root: string, slugs: readonly string[]): MergedPermissionsConfig {
    const layers = [
      { origin: { type: 'defaults' as const }, rules: this.layer('defaults', loadDefaultPermissions) },
      { origin: { type: 'workspace' as const }, rules: this.layer(root, () => loadWorkspacePermissionsConfig(root)) },
      ...slugs.map(slug => ({
        origin: { type: 'source' as const, slug },
        rules: this.layer(`${root}::${slug}`, () => loadSourcePermissionsConfig(root, slug)),
      })),
    ]
    const compiled = layers.flatMap(({ origin, rules }) => (rules ? [compileRules(rules, origin)] : []))
    const appDefaultPath = getBundledDefaultPermissionsPath()
    return {
      ...SAFE_MODE_CONFIG,
      readOnlyBashPatterns: [SAFE_MODE_CONFIG, ...compiled].flatMap(layer => layer.readOnlyBashPatterns),
      readOnlyMcpPatterns: compiled.flatMap(layer => layer.readOnlyMcpPatterns),
      allowedApiEndpoints: compiled.flatMap(layer => layer.allowedApiEndpoints),
      allowedWritePaths: compiled.flatMap(layer => layer.allowedWritePaths),
      blockedCommandHints: compiled.flatMap(layer => layer.blockedCommandHints),
      permissionPaths: {
        workspacePath: getWorkspacePermissionsPath(root),
        ...(appDefaultPath && { appDefaultPath }),
      },
    }
  }

  private layer(key: string, load: () => NormalizedPermissions | null): NormalizedPermissions | null {
    const known = this.layers.get(key)
    if (known !== undefined) return known
    const rules = load()
    this.layers.set(key, rules)
    return rules
  }
}

export const permissionsConfigCache = new PermissionsConfigCache()

import { existsSync } from 'node:fs'
import { dirname } from 'node:path'
import { isBuiltInMcpServer } from '../../../common/official-tools'
import { resolveRealPath } from '../../../platform/real-path'
import { isPathInsideSkillPackage } from '../../config/skills/builtin-skills-root'
import { getSourceGuidePath } from '../../config/sources/sources'
import { expandPath } from '../../store/paths'
import type { DebugCallback, PrerequisiteCheck, PrerequisiteLookup, ToolInput } from './check-types'

/** A tool is refused once for a missing read, and then let through: a model that insists may have its reasons. */
const MAX_REJECTIONS = 1

export interface PrerequisiteManagerOptions {
  workspaceRootPath: string
  /** The folder of the skills that come with the program. */
  builtinSkillsRoot?: string
  onDebug?: DebugCallback
}

/**
 * Has one agent read a source's guide before it uses the source, and a skill's instructions before anything else.
 * Remembers too which skill packages the agent may read.
 */
export class PrerequisiteManager implements PrerequisiteLookup {
  private readonly readFiles = new Set<string>()
  private readonly rejectionCounts = new Map<string, number>()
  private readonly pendingSkillPaths = new Set<string>()
  private readonly registeredSkillRoots = new Set<string>()

  constructor(private readonly options: PrerequisiteManagerOptions) {}

  checkPrerequisites(toolName: string): PrerequisiteCheck {
    const skillCheck = this.checkSkillPrerequisites(toolName)
    const guidePath = skillCheck.allowed ? this.getUnreadGuide(toolName) : undefined
    if (!guidePath) return skillCheck
    const rejections = this.countRejection(guidePath)
    if (rejections <= MAX_REJECTIONS) {
      return {
        allowed: false,
        blockReason: `You must read the source guide before using this tool. Please read the file at ${guidePath} first, then retry.`,
      }
    }
    this.options.onDebug?.(`Prerequisite: allowing ${toolName} after ${rejections - 1} rejections (max reached)`)
    return { allowed: true }
  }

  checkSkillPrerequisites(toolName: string): PrerequisiteCheck {
    if (this.pendingSkillPaths.size === 0 || toolName === 'Read') return { allowed: true }
    const paths = [...this.pendingSkillPaths].join(', ')
    const rejections = this.countRejection(`skill:${paths}`)
    if (rejections <= MAX_REJECTIONS) {
      return {
        allowed: false,
        blockReason: `You must read the skill instruction files before proceeding. Use Read or \`cat\` via Bash to read: ${paths}`,
      }
    }
    this.pendingSkillPaths.clear()
    this.options.onDebug?.(`Skill prerequisite: allowing ${toolName} after ${rejections - 1} rejections (max reached)`)
    return { allowed: true }
  }

  trackReadTool(input: ToolInput): void {
    const path = [input.file_path, input.path].find(value => typeof value === 'string' && value !== '')
    if (typeof path === 'string') this.markRead(expandPath(path))
  }

  trackBashSkillRead({ command }: ToolInput): boolean {
    if (typeof command !== 'string') return false
    const readPaths = [...this.pendingSkillPaths].filter(path => command.includes(path))
    for (const path of readPaths) this.markRead(path)
    return readPaths.length > 0
  }

  /** Opens the packages of these instruction files to the agent, which must read the files first. */
  registerSkillPrerequisites(paths: readonly string[]): void {
    for (const path of paths.map(path => expandPath(path))) {
      this.registeredSkillRoots.add(resolveRealPath(dirname(path)))
      if (!this.readFiles.has(path)) this.pendingSkillPaths.add(path)
    }
  }

  /** For instructions that the model got without reading a file. */
  markSkillInstructionsLoaded(paths: readonly string[]): void {
    for (const path of paths) this.markRead(expandPath(path))
  }

  isRegisteredSkillPackagePath(path: string): boolean {
    return [...this.registeredSkillRoots].some(root => isPathInsideSkillPackage(root, path))
  }

  isBuiltinSkillPath(path: string): boolean {
    const { builtinSkillsRoot } = this.options
    return builtinSkillsRoot ? isPathInsideSkillPackage(builtinSkillsRoot, path) : false
  }

  /** The conversation was compacted or cleared, and with it went what the model had read. */
  resetReadState(): void {
    this.options.onDebug?.(
      `Prerequisite: reset read state (cleared ${this.readFiles.size} reads, ${this.pendingSkillPaths.size} skill prerequisites)`,
    )
    this.readFiles.clear()
    this.rejectionCounts.clear()
    this.pendingSkillPaths.clear()
    this.registeredSkillRoots.clear()
  }

  private markRead(path: string): void {
    this.readFiles.add(path)
    this.pendingSkillPaths.delete(path)
  }

  private countRejection(key: string): number {
    const count = (this.rejectionCounts.get(key) ?? 0) + 1
    this.rejectionCounts.set(key, count)
    return count
  }

  private getUnreadGuide(toolName: string): string | undefined {
    const slug = getSourceSlug(toolName)
    const path = slug && getSourceGuidePath(this.options.workspaceRootPath, slug)
    return path && !this.readFiles.has(path) && existsSync(path) ? path : undefined
  }
}

/** The source that a tool belongs to; none for the product's own tools. */
function getSourceSlug(toolName: string): string | undefined {
  if (toolName.startsWith('api_')) return toolName.slice('api_'.length)
  const [prefix, serverKey, ...tool] = toolName.split('__')
  return prefix === 'mcp' && serverKey && tool.length > 0 && !isBuiltInMcpServer(serverKey) ? serverKey : undefined
}

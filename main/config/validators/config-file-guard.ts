/*
 * Decides from a file's path alone which kind of configuration it holds, then passes proposed text
 * for that file to the matching validator. The two steps are joined by the detection object: its
 * type picks the validator, and its slug or relative path labels the issues of some kinds. Nothing
 * here reads the disk, so the text can be checked before it is written.
 */
import { validateAutomationsContent } from '../automations/validate-automations'
import type { ValidationResult } from '../schemas/validation-result'
import { validateLabelsContent, validateStatusesContent } from './validate-metadata'
import { validatePermissionsContent } from './validate-permissions'
import { validateSkillContent } from './validate-skill'
import { validateSourceConfigContent } from './validate-sources'

export type ConfigFileType = 'source' | 'skill' | 'statuses' | 'labels' | 'automations' | 'permissions'

export interface ConfigFileDetection {
  type: ConfigFileType
  /** Of the source or skill that the file belongs to. */
  slug?: string
  /** The path within the workspace. */
  displayFile: string
}

/**
 * The patterns are anchored at both ends and tried in order against the relative path. A capture
 * group, where there is one, yields the slug; without it `match[1]` is undefined.
 */
const CONFIG_FILES: readonly { path: RegExp; type: ConfigFileType }[] = [
  { path: /^\.ai\/sources\/([^/]+)\/config\.json$/, type: 'source' },
  { path: /^skills\/([^/]+)\/SKILL\.md$/, type: 'skill' },
  { path: /^statuses\/config\.json$/, type: 'statuses' },
  { path: /^labels\/config\.json$/, type: 'labels' },
  { path: /^automations\.json$/, type: 'automations' },
  { path: /^permissions\.json$/, type: 'permissions' },
  { path: /^\.ai\/sources\/([^/]+)\/permissions\.json$/, type: 'permissions' },
]

/** Which configuration a file of the workspace holds, if any. */
export function detectConfigFileType(filePath: string, workspaceRootPath: string): ConfigFileDetection | undefined {
  // The root ends in exactly one slash here, so `C:\notes` becomes `C:/notes/` and a sibling such
  // as `C:/notes-old/automations.json` doesn't pass the prefix test.
  const root = `${workspaceRootPath.replaceAll('\\', '/').replace(/\/$/, '')}/`
  const path = filePath.replaceAll('\\', '/')
  if (!path.startsWith(root)) return undefined
  const displayFile = path.slice(root.length)
  for (const { path: pattern, type } of CONFIG_FILES) {
    const match = pattern.exec(displayFile)
    if (match) return { type, slug: match[1], displayFile }
  }
  return undefined
}

/** Checks what a file of this kind is about to hold. */
export function validateConfigFileContent(detection: ConfigFileDetection, content: string): ValidationResult {
  // There is no default branch: under strict null checks, a new member of the type union fails to
  // compile until it gets a case.
  switch (detection.type) {
    case 'source':
      return validateSourceConfigContent(content)
    case 'skill':
      return validateSkillContent(content, detection.slug ?? 'unknown')
    case 'statuses':
      return validateStatusesContent(content)
    case 'labels':
      return validateLabelsContent(content)
    case 'automations':
      return validateAutomationsContent(content, detection.displayFile)
    case 'permissions':
      return validatePermissionsContent(content, detection.displayFile)
  }
}

import type { TemplateAppDependency, TemplateScheduleEntry } from '../../../../common/digital-humans/role-template'
import type { RunnableAgentManifest } from '../../../../common/partners/runnable-agent'

/** A role template in the making: its package and its place in the store both come from it. */
export interface TemplateSeed {
  id: string
  name: string
  description: string
  category: string
  tags: string[]
  icon: 'partner/partner_ecommerce' | 'partner/partner_service' | 'partner/partner_education'
  role: {
    positioning: string
    duties: string[]
    goals: string[]
    tone: string
    boundaries: { inScope: string[]; outOfScope: string[] }
  }
  rolePrompt: string
  systemPrompt: string
  apps: TemplateAppDependency[]
  agents: (Pick<RunnableAgentManifest, 'slug' | 'name' | 'description' | 'inputSchema'> & { skill: string })[]
  schedules: TemplateScheduleEntry[]
  /** Knowledge documents by file name. */
  docs: Record<string, string>
  /** Folders of the skill market. */
  skills: string[]
}

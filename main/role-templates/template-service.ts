/*
 * Offers one object for all that can be done with a partner's role, and hands the work to
 * `RoleBuilder`, `PartnerSkills` and the functions for import and export. These share the
 * surroundings given to the constructor. Hiring and exporting pass through `inLine`, which checks
 * the partner code and queues the work under it; the skills receive the same queue. The other
 * calls are passed straight on.
 */
import type { MarketSkillInstallInput } from '../../common/digital-humans/builder'
import type {
  TemplateExportInput,
  TemplateInstantiationInput,
  TemporaryTemplateExportInput,
} from '../../common/digital-humans/role-template'
import { KeyedQueue } from '../content/keyed-queue'
import type { SkillImportSource } from '../digital-humans/skill-assets'
import { RoleBuilder } from './builder'
import { downloadStoreTemplate } from './download-file'
import { cleanupTempTemplate } from './handed-folders'
import { requirePartnerCode } from './naming'
import { PartnerSkills } from './partner-skills'
import type { RoleSurroundings } from './surroundings'
import { exportLocalTemplate, exportTempTemplate } from './template-export'
import { instantiateTemplate } from './template-import'
import { inspectLocalTemplate } from './template-loader'

interface OfPartner {
  wkpCode: string
}

/** A partner's role, its skills, and the packages that roles travel in. What happens stands in the module of a line. */
export class DigitalHumanTemplateService {
  /** Hiring, exporting and changing the skills of one partner wait for each other. */
  private readonly changes = new KeyedQueue()
  private readonly builder: RoleBuilder
  private readonly skills: PartnerSkills

  constructor(private readonly surroundings: RoleSurroundings) {
    // The builder has to exist first, because the skills are given it. They also get `changes`
    // itself: with a queue of their own, a skill could change in the middle of an export.
    this.builder = new RoleBuilder(surroundings)
    this.skills = new PartnerSkills(surroundings, this.builder, this.changes)
  }

  /**
   * Arrow functions in fields keep their `this` when a caller passes them on detached. They look
   * up `builder` when called, so it doesn't matter that the constructor sets it after the fields.
   */
  ensurePartnerRuntime = (code: string) => this.builder.ensurePartnerRuntime(code)
  initializeBuilder = (input: OfPartner) => this.builder.initializeBuilder(input)
  getBuilderSnapshot = (code: string) => this.builder.getBuilderSnapshot(code)
  getWorkspaceAssets = (code: string) => this.builder.getWorkspaceAssets(code)
  saveSystemPrompt = (input: OfPartner & { content?: string }) => this.builder.savePrompt('system', input)
  saveRolePrompt = (input: OfPartner & { content?: string }) => this.builder.savePrompt('role', input)
  saveAppScope = (input: OfPartner & { appIds?: string[] }) => this.builder.saveAppScope(input)

  ensureWorkspaceSkillAssets = (code: string) => this.skills.ensureWorkspaceSkillAssets(code)
  listEnabledSkillSlugs = (code: string) => this.skills.listEnabledSkillSlugs(code)
  setEnabledSkillSlugs = (code: string, slugs: readonly string[]) => this.skills.setEnabledSkillSlugs(code, slugs)
  importSkill = (input: OfPartner & SkillImportSource) => this.skills.importSkill(input)
  installMarketSkill = (input: MarketSkillInstallInput) => this.skills.installMarketSkill(input)
  deleteSkill = (input: OfPartner & { slug: string }) => this.skills.deleteSkill(input)

  /**
   * Assigned as it is: it gets neither the surroundings nor a place in the queue.
   */
  downloadStoreTemplate = downloadStoreTemplate
  inspectLocalTemplate = inspectLocalTemplate
  instantiateLocalTemplate = (input: TemplateInstantiationInput) => this.inLine(instantiateTemplate, input)
  exportLocalTemplate = (input: TemplateExportInput) => this.inLine(exportLocalTemplate, input)
  exportTempTemplate = (input: TemporaryTemplateExportInput) => this.inLine(exportTempTemplate, input)
  cleanupTempTemplate = cleanupTempTemplate

  private async inLine<Input extends OfPartner, Result>(
    operation: (surroundings: RoleSurroundings, input: Input) => Promise<Result>,
    input: Input,
  ): Promise<Result> {
    // Checked before queueing, and as the method is async, a refused code arrives as a rejection
    // and not as a throw.
    const wkpCode = requirePartnerCode(input.wkpCode)
    // The checked code is spread last, so the operation works on the very code that it is queued
    // under, whatever the input held.
    return this.changes.run(wkpCode, () => operation(this.surroundings, { ...input, wkpCode }))
  }
}

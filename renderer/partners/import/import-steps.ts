/*
 * Lays out the rows of a template import: its own `prepare` step, followed by those of the shared
 * partner installation.
 */
import { buildInstallRows, type PartnerInstallStep } from '../../shell/partner-creation/install-steps'

export type TemplateImportStep = 'prepare' | PartnerInstallStep

export const TEMPLATE_IMPORT_ESTIMATED_SECONDS = 30

export const TEMPLATE_IMPORT_DISPLAY_STEPS = buildInstallRows({
  prepareSteps: ['prepare'],
  prepareDescription: '确认模板内容和导入环境',
  finalDescription: '导入完成，自动跳转到管理页面',
  finalDoneTitle: '导入完成',
})

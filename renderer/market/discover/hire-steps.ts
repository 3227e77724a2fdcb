/*
 * Puts two preparing steps before those of the shared partner install and groups them all into the
 * rows on display.
 */
import { buildInstallRows, type PartnerInstallStep } from '../../shell/partner-creation/install-steps'

export type HireStep = 'download' | 'inspect' | PartnerInstallStep

export const HIRE_ESTIMATED_SECONDS = 30

export const HIRE_DISPLAY_STEPS = buildInstallRows<HireStep>({
  prepareSteps: ['download', 'inspect'],
  prepareDescription: '确认模板内容和召唤环境',
  finalDescription: '召唤完成后，自动跳转到管理页面',
  finalDoneTitle: '召唤完成',
})

export type InstallStepStatus = 'pending' | 'running' | 'done' | 'error'

/** The steps that `installPartner` carries out for a template. Whoever brings the package has its own before them. */
export type PartnerInstallStep =
  'create-workspace' | 'bind-apps' | 'create-instance' | 'sync-apps' | 'instantiate' | 'finalize'

/** A step without an entry is pending. */
export type InstallStatuses<Step extends string> = Partial<Record<Step, InstallStepStatus>>

export type ReportStep<Step extends string> = (step: Step, status: InstallStepStatus) => void

/** One row of the install panel. */
export interface InstallDisplayStep {
  key: string
  title: string
  runningTitle?: string
  doneTitle?: string
  description: string
  runningDescription?: string
  doneDescription?: string
  status: InstallStepStatus
}

/** A row with the steps that it stands for. */
export interface InstallRow<Step extends string> extends Omit<InstallDisplayStep, 'status'> {
  steps: readonly Step[]
  /** What it does now, by the step, where the row's own text doesn't fit. */
  stepDescriptions?: Readonly<Record<string, string>>
}

/** The rows between the package and the partner's resources; the same wherever the package comes from. */
const PARTNER_CREATION_ROWS: readonly InstallRow<PartnerInstallStep>[] = [
  {
    key: 'create-workspace',
    steps: ['create-workspace'],
    title: '创建数字伙伴',
    runningTitle: '正在创建数字伙伴工作空间...',
    doneTitle: '已创建数字伙伴',
    description: '创建新的数字伙伴工作空间',
    runningDescription: '正在为该数字伙伴创建专属工作空间',
    doneDescription: '数字伙伴工作空间创建成功',
  },
  {
    key: 'bind-apps',
    steps: ['bind-apps'],
    title: '关联 APP',
    runningTitle: '正在关联 APP...',
    doneTitle: '已关联 APP',
    description: '批量把依赖 APP 移入该数字伙伴工作空间',
    runningDescription: '正在关联模板依赖 APP',
    doneDescription: '所有依赖 APP 已关联成功',
  },
]

const RESOURCE_STEP_DESCRIPTIONS = {
  'create-instance': '正在登记职业身份',
  'sync-apps': '正在等待 APP 关联生效',
  finalize: '正在准备第一次对话',
} satisfies Partial<Record<PartnerInstallStep, string>>

/** The four rows of an installation. First and last differ by how the package is brought. */
export const buildInstallRows = <Step extends string>(own: {
  prepareSteps: readonly Step[]
  prepareDescription: string
  finalDescription: string
  finalDoneTitle: string
}): InstallRow<Step | PartnerInstallStep>[] => [
  {
    key: 'prepare',
    steps: own.prepareSteps,
    title: '准备模板',
    runningTitle: '正在解析模板...',
    doneTitle: '已解析模板',
    description: own.prepareDescription,
    runningDescription: '正在读取模板内容和结构',
    doneDescription: '模板内容和结构解析完成',
  },
  ...PARTNER_CREATION_ROWS,
  {
    key: 'finalize',
    steps: ['create-instance', 'sync-apps', 'instantiate', 'finalize'],
    title: '初始化资源',
    runningTitle: '正在初始化资源...',
    doneTitle: own.finalDoneTitle,
    description: own.finalDescription,
    runningDescription: '正在写入智能体、知识和定时任务',
    stepDescriptions: RESOURCE_STEP_DESCRIPTIONS,
    doneDescription: '资源初始化完成，正在跳转',
  },
]

export const groupInstallSteps = <Step extends string>(
  rows: readonly InstallRow<Step>[],
  statuses: InstallStatuses<Step>,
): InstallDisplayStep[] =>
  rows.map(({ steps, stepDescriptions, ...row }) => {
    const running = steps.find(step => statuses[step] === 'running')
    return {
      ...row,
      runningDescription: stepDescriptions?.[running ?? ''] ?? row.runningDescription,
      status: groupStatus(steps.map(step => statuses[step] ?? 'pending')),
    }
  })

function groupStatus(statuses: InstallStepStatus[]): InstallStepStatus {
  if (statuses.includes('error')) return 'error'
  if (statuses.every(status => status === 'done')) return 'done'
  return statuses.every(status => status === 'pending') ? 'pending' : 'running'
}

export const delay = (milliseconds: number) => new Promise<void>(resolve => setTimeout(resolve, milliseconds))

/** Long enough for a step without work to be seen. */
const STEP_PAUSE = 120

export async function runInstallStep<Step extends string, Result>(
  step: Step,
  report: ReportStep<Step>,
  action: () => Promise<Result>,
): Promise<Result> {
  report(step, 'running')
  await delay(STEP_PAUSE)
  try {
    const result = await action()
    report(step, 'done')
    return result
  } catch (error) {
    report(step, 'error')
    throw error
  }
}

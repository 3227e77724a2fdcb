/*
 * Holds what differs between the connectors: their texts, program, npm packages and the rule for
 * which skills are theirs. Other code looks a connector up by id and works from the definition it
 * gets.
 */
import type { CliConnectorId, CliConnectorView } from '../../../common/partners/cli-connector'
import { connectorSettings } from '../../config/endpoints'

/**
 * This is also the order of the views. Turns start the programs in reverse order, so a new entry
 * at the end would be started first.
 */
export const CLI_CONNECTOR_IDS = ['dingtalk', 'feishu'] as const satisfies CliConnectorId[]

export interface CliConnectorDefinition
  extends Pick<CliConnectorView, 'id' | 'name' | 'description' | 'capabilities' | 'repository'> {
  binary: 'dws' | 'lark-cli'
  /** As npm takes them. */
  packages: string[]
  /** False for a package without a version: whatever is published under its name would run on the user's machine. */
  installsUnasked: boolean
  /**
   * Handed to filter on its own, so it must not use this.
   */
  ownsSkill(slug: string): boolean
}

export const isCliConnectorId = (id: string): id is CliConnectorId => CLI_CONNECTOR_IDS.some(known => known === id)

export function getConnector(id: string): CliConnectorDefinition {
  // Also keeps inherited names such as 'toString' from reaching the lookup below.
  if (!isCliConnectorId(id)) throw new Error('未知连接器')
  const { dingtalk, feishu } = connectorSettings()
  const connectors: Record<CliConnectorId, CliConnectorDefinition> = {
    dingtalk: {
      id: 'dingtalk',
      name: '钉钉',
      description: '连接钉钉工作台后，数字伙伴可在你允许的范围内查找资料、整理日程并跟进协作事项。',
      capabilities: ['文档与知识库', '日程与待办', '通讯录与协作'],
      repository: dingtalk.site,
      binary: 'dws',
      packages: [dingtalk.package],
      installsUnasked: dingtalk.isPackageChosen,
      ownsSkill: slug => slug === 'dws',
    },
    feishu: {
      id: 'feishu',
      name: '飞书',
      description: '连接飞书后，数字伙伴可查找云端资料、整理日程消息，并协助处理任务与团队协作。',
      capabilities: ['云文档与云盘', '日历与消息', '任务与协作'],
      repository: feishu.site,
      binary: 'lark-cli',
      packages: [feishu.package],
      installsUnasked: true,
      // Takes 'lark-a' but not 'lark'.
      ownsSkill: slug => slug.startsWith('lark-'),
    },
  }
  return connectors[id]
}

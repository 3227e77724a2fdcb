/*
 * Turns the reported states of the sandbox, Git Bash and the managed policy into rows with badges;
 * nothing here changes a setting. The Git Bash row appears only when the program is missing.
 */
import { Badge } from '../../ui'
import { SettingsCard, SettingsRow } from '../controls'
import type { CardProps } from './workspace-settings'

const SANDBOX_BADGES = {
  enforced: <Badge tone="success">已强制</Badge>,
  degraded: <Badge tone="warning">已降级</Badge>,
  unavailable: <Badge tone="danger">不可用</Badge>,
}

/** What the machine says about the agent's shell commands. */
export function RuntimeCard({ settings }: Pick<CardProps, 'settings'>) {
  const { sandboxStatus: sandbox, gitBashStatus: gitBash, managedSandboxStatus: policy } = settings
  // `||` and not `??`, so that an empty reason gets the waiting text too.
  const sandboxReason = sandbox.reason || '正在等待运行时状态'
  // Full access adds a clause to the reason, which first loses its final full stop: "已启用。" goes on
  // as "已启用；…" and not as "已启用。；…".
  const isBypassed = settings.filePermissionMode === 'full-access'
  return (
    <SettingsCard>
      <SettingsRow
        wraps
        label="Bash 沙盒"
        description={
          isBypassed ? `${sandboxReason.replace(/。$/, '')}；“执行 + 全部权限”会绕过该沙箱。` : sandboxReason
        }
      >
        {SANDBOX_BADGES[sandbox.status]}
      </SettingsRow>
      {gitBash.status === 'missing' && (
        <SettingsRow wraps label="Git Bash" description={gitBash.reason}>
          <Badge tone="danger">缺失</Badge>
        </SettingsRow>
      )}
      <SettingsRow
        wraps
        label="企业托管策略"
        description={
          policy.locked ? `${policy.reason} ${policy.allowedDomains.join(', ')}` : policy.reason || '未配置托管策略'
        }
      >
        {policy.locked ? <Badge tone="success">已锁定</Badge> : <Badge>未锁定</Badge>}
      </SettingsRow>
    </SettingsCard>
  )
}

/*
 * Shows the workspace's standing permission rules in a scrolling list and lets the user remove
 * them. The rules come in with the settings, while the keys of those being removed are read from
 * the store. `ruleKey` joins the two, so a row shows as loading from the click until the store
 * takes its key off the list.
 */
import { memo } from 'react'
import type { WorkspacePermissionRule } from '../../../common/config/permissions'
import { usePageState } from '../../shell/stores/page-store'
import { Badge, Button, cn } from '../../ui'
import { CodeLine, dividedLook, EmptyLine, TitledCard } from '../controls'
import { type CardProps, ruleKey } from './workspace-settings'

const KIND_NAMES = { allowedBashPattern: 'Bash', allowedWritePath: '文件写入', allowedMcpPattern: 'MCP' }

/**
 * With method 'GET' an endpoint rule reads "API GET"; the other kinds ignore the method.
 */
const kindLabel = ({ kind, method = '' }: WorkspacePermissionRule) =>
  kind === 'allowedApiEndpoint' ? `API ${method}` : KIND_NAMES[kind]

export function RulesCard({ store, settings }: CardProps) {
  const leaving = usePageState(store, state => state.leavingRules)
  // Identical rules share a key and so become one row, as React needs unique keys. `removeRule`
  // deletes all stored copies with that key, so the one row stands for them all.
  const rules = new Map(settings.permissionRules.map(rule => [ruleKey(rule), rule]))
  return (
    <TitledCard title="始终允许规则" note="来自审批卡的 workspace 级精确放行规则。">
      {rules.size === 0 ? (
        <EmptyLine>暂无始终允许规则</EmptyLine>
      ) : (
        <div>
          <ul className={cn('max-h-80 overflow-y-auto', dividedLook)}>
            {[...rules].map(([key, rule]) => (
              <RuleLine key={key} store={store} rule={rule} isLeaving={leaving.includes(key)} />
            ))}
          </ul>
        </div>
      )}
    </TitledCard>
  )
}

interface RuleLineProps extends Pick<CardProps, 'store'> {
  rule: WorkspacePermissionRule
  isLeaving: boolean
}

// There may be hundreds: those out of sight are not laid out, and none is drawn again for another setting.
const RuleLine = memo(({ store, rule, isLeaving }: RuleLineProps) => (
  <li className="flex h-11 items-center gap-3 pr-2 pl-4 [content-visibility:auto]">
    <Badge>{kindLabel(rule)}</Badge>
    <CodeLine className="flex-1">{rule.value}</CodeLine>
    <Button
      size="sm"
      variant="ghost"
      className="text-destructive-text"
      loading={isLeaving}
      onClick={() => store.removeRule(rule)}
    >
      移除
    </Button>
  </li>
))

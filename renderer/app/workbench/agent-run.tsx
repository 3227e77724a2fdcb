/*
 * Feeds the run dialog a fixed agent held in memory and keeps nothing but whether the dialog is
 * open. The button opens it and the dialog's own `onClose` shuts it.
 */
import { useState } from 'react'
import type { RunnableAgent } from '../../../common/partners/runnable-agent'
import { RunnableAgentRunModal } from '../../market'
import { Button } from '../../ui'
import { Group, Line } from './specimen'

/**
 * Spread into both the agent and its manifest, which carry the same two fields.
 */
const TIMES = { createdAt: '2026-01-05T04:00:00.000Z', updatedAt: '2026-01-05T04:00:00.000Z' }

/**
 * Its four inputs differ in form: a required text, a required choice of 3, 5 or 10, a number with
 * the default 20, and an optional yes or no, the only one with a title. The initial input names
 * `task` alone, so the required `maxItems` is given no value.
 */
const AGENT: RunnableAgent = {
  ...TIMES,
  slug: 'weekly-summary',
  skill: '',
  path: '',
  manifest: {
    ...TIMES,
    schemaVersion: 1,
    slug: 'weekly-summary',
    name: '周报助手',
    description: '',
    version: '1.0.0',
    runtime: { type: 'llm', entrypoint: 'SKILL.md' },
    source: { type: 'local' },
    inputSchema: {
      type: 'object',
      required: ['task', 'maxItems'],
      properties: {
        task: { type: 'string' },
        maxItems: { type: 'integer', enum: [3, 5, 10] },
        limit: { type: 'number', default: 20 },
        withChart: { type: 'boolean', title: '附上图表' },
      },
    },
  },
}

/** What no page asks of the run dialog yet: a locked partner, given values, and a run that it starts itself. */
export function AgentRun() {
  const [open, setOpen] = useState(false)
  return (
    <Group id="agent-run" title="运行智能体">
      <Line title="直接运行">
        <Button onClick={() => setOpen(true)}>锁定伙伴并带初始值</Button>
        <RunnableAgentRunModal
          open={open}
          agent={AGENT}
          disableWorkspaceSelect
          initialInput={{ task: '总结本周的销售情况' }}
          onClose={() => setOpen(false)}
        />
      </Line>
    </Group>
  )
}

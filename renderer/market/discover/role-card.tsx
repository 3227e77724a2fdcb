/*
 * Draws one template of the market as a card with its version, summary, figures and maker. It
 * keeps no state: opening the card and pressing its button go to two separate callbacks, and the
 * parent decides what each of them shows.
 */
import { Download } from 'lucide-react'
import type { DigitalHumanStoreTemplate } from '../../shell/cloud/role-templates'
import { Avatar, Badge, Button, Card } from '../../ui'
import { getTemplateCreatorName, getTemplateStats, getTemplateSummary, getTemplateVersion } from './template-view'

interface RoleCardProps {
  template: DigitalHumanStoreTemplate
  /** Its hire dialog is about to open. */
  summoning: boolean
  /**
   * The partner market answers this with the details.
   */
  onOpen: () => void
  /**
   * Skips the details: the partner market goes straight on to the hire dialog.
   */
  onSummon: () => void
}

/**
 * Missing data does not leave gaps: an empty summary gets a fixed text, and a missing download
 * count shows as 0.
 */
export function RoleCard({ template, summoning, onOpen, onSummon }: RoleCardProps) {
  const { appCount, scheduleCount } = getTemplateStats(template)
  return (
    <Card
      aria-label={template.name}
      onOpen={onOpen}
      picture={<Avatar name={template.name} src={template.icon} />}
      title={template.name}
      subtitle={getTemplateVersion(template)}
      actions={
        <Button size="sm" className="mt-1.5 mr-1.5" loading={summoning} onClick={onSummon}>
          召唤
        </Button>
      }
      description={getTemplateSummary(template) || '暂无职业介绍'}
      footer={
        <>
          <span className="truncate text-muted-foreground text-xs">{getTemplateCreatorName(template)}</span>
          <span className="flex shrink-0 items-center gap-1 text-muted-foreground text-xs tabular-nums">
            <Download role="img" aria-label="下载次数" className="size-3.5" />
            {template.downloadCount ?? 0}
          </span>
        </>
      }
    >
      <div className="mt-3 flex gap-1.5">
        <Badge>{appCount} 应用</Badge>
        <Badge>{scheduleCount} 定时</Badge>
      </div>
    </Card>
  )
}

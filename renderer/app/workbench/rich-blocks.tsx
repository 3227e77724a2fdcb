/*
 * Shows rich blocks rendered from a Markdown answer, and the controls that go with them: an item
 * navigator, a JSON overlay and a card's action menu. Links and menu actions only raise a toast,
 * so each press can be seen without leaving the page. State is limited to the chosen item and
 * whether the overlay is open.
 */
import { useState } from 'react'
import { TurnCardActionsMenu } from '../../rich-content/blocks/turn-card-actions-menu'
import { Markdown } from '../../rich-content/markdown/markdown'
import { ItemNavigator } from '../../rich-content/overlays/header/item-navigator'
import { JSONPreviewOverlay } from '../../rich-content/overlays/json-preview-overlay'
import { appToast } from '../../shell/feedback/toast'
import { Button } from '../../ui'
import blocks from './answers/blocks.md'
import { Group, Line } from './specimen'

/**
 * The middle item has no label and the last a long one, so stepping through covers a missing, a
 * short and an overlong name.
 */
const ITEMS = [{ label: '首页' }, {}, { label: '华东大区第三季度重点客户回访与合同续签进度' }]
const openUrl = (url: string) => appToast.info(`网址 ${url}`)

/** Fences that show more than their code, and what their views share. */
export function RichBlocks() {
  // Both navigators read and set this index, so the two sizes move together.
  const [item, setItem] = useState(0)
  // The overlay's sample data includes a string that itself contains JSON, and a null, besides
  // plain nested values.
  const [isJsonOpen, setJsonOpen] = useState(false)
  return (
    <Group id="rich-blocks" title="图表、改动与数据">
      <Line title="Blocks">
        <section aria-label="富内容块" className="w-full max-w-190">
          <Markdown onUrlClick={openUrl}>{blocks}</Markdown>
        </section>
      </Line>
      <Line title="ItemNavigator">
        <ItemNavigator items={ITEMS} activeIndex={item} onSelect={setItem} />
        <ItemNavigator items={ITEMS} activeIndex={item} onSelect={setItem} size="md" />
      </Line>
      <Line title="JSONPreviewOverlay">
        <Button onClick={() => setJsonOpen(true)}>JSON 预览</Button>
        <JSONPreviewOverlay
          isOpen={isJsonOpen}
          onClose={() => setJsonOpen(false)}
          filePath="/work/project/reports/orders.json"
          data={{
            orders: [
              { id: 1, paid: true },
              { id: 2, event: '{"type":"refund","items":[1,2]}' },
            ],
            next: null,
          }}
        />
      </Line>
      <Line title="TurnCardActionsMenu">
        <div className="group/header flex h-7 w-60 items-center justify-between rounded-md px-2 hover:bg-hover">
          3 个步骤
          <TurnCardActionsMenu
            onOpenDetails={() => appToast.info('轮次详情')}
            onOpenMultiFileDiff={() => appToast.info('文件变更')}
            hasEditOrWriteActivities
          />
        </div>
      </Line>
    </Group>
  )
}

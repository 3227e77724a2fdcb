/*
 * Checks the line under a sidebar artifact for deliveries that failed, are missing or are
 * available.
 */
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, it } from 'vitest'
import type { DeliverySummary } from '../../../common/content/delivery'
import { workspaceContentDeliveryToArtifactView } from '../page/model/delivery-view'
import { ArtifactSizeLine } from './sidebar-artifact'

it.each([
  ['failed', '生成失败'],
  ['missing', '文件缺失'],
  ['available', 'PDF'],
])('lists a delivery that is %s as "%s"', (status, label) => {
  const delivery = { artifactId: 'a', displayName: 'report.pdf', previewKind: 'pdf', size: 12, status }
  const artifact = workspaceContentDeliveryToArtifactView(delivery as DeliverySummary, 's1')
  // The angle brackets pin the whole text: "文件缺失 · 12 B" must come from the subtitle, "PDF · 12 B"
  // from badge and size label.
  expect(renderToStaticMarkup(<ArtifactSizeLine artifact={artifact} />)).toContain(`>${label} · 12 B<`)
})

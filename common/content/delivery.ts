import type { WorkspaceContentPreviewKind } from './preview-kind'
import type { RevisionOutput } from './worksets'

export type DeliveryStatus = 'pending' | 'available' | 'failed' | 'missing'

/** A file that was handed to the user, as the chat page lists it. Times are ISO-8601. */
export interface DeliverySummary extends RevisionOutput {
  artifactId: string
  displayName: string
  mimeType: string
  previewKind: WorkspaceContentPreviewKind
  size: number
  status: DeliveryStatus
  createdAt: string
  publishedAt: string
  availableAt?: string
}

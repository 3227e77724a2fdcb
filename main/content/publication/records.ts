import type { DeliveryStatus } from '../../../common/content/delivery'
import type { InspectionFailure, InspectionSubject, ProducedBy } from '../inspection/records'

/** A user's approval of exactly the bytes that a preview showed. */
export interface ReviewGrant extends InspectionSubject {
  schemaVersion: 1
  id: string
  subjectDerivedFileId: string
  subjectSha256: string
  evidenceDerivedFileId: string
  evidenceSha256: string
  previewObservationId: string
  issuedByPrincipalId: string
  reviewerAuthority: string
  createdAt: string
}

/** A published candidate. */
export interface Artifact extends InspectionSubject, ProducedBy {
  schemaVersion: 1
  id: string
  sourceDerivedFileId: string
  validationObservationId: string
  /** The managed copy that was delivered. */
  fileAssetId: string
  /** Where the user has the file. */
  deliveryPath?: string
  /** The copy that the program itself wrote for the user, with the hash of the content. */
  writtenPath?: string
  contentSha256: string
  publishedByPrincipalId: string
  worksetOutputSpecVersion: number
  worksetOutputPolicyFingerprint: string
  effectivePolicyManifest: Record<string, unknown>
  effectivePolicyFingerprint: string
  status: DeliveryStatus
  createdAt: string
  publishedAt: string
  availableAt?: string
}

export interface Refusal {
  ok: false
  code: string
  message: string
}

export const refusal = (code: string, message: string): Refusal => ({ ok: false, code, message })

export type ReviewResult = { ok: true; grant: ReviewGrant; replayed: boolean } | Refusal

export type Published = { ok: true; artifact: Artifact; replayed: boolean }

export type PublicationResult = (Published & { status: 'published' }) | InspectionFailure

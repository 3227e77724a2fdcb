/*
 * Compares the stages an observation was held to with those the output's policy asks for now, then
 * looks for passing results in its scopes. An approval stage also needs a stored grant that agrees
 * with a human scope.
 */
import type { Connection } from '../../store/database-runtime'
import type { RevisionObservation } from '../inspection/records'
import { stageUnion } from '../policy/inspection-policy'
import { findGrant } from './review-adapter'

/** Whether the observation has passed every stage that the output's policy asks for today. */
export function policyComplete(
  connection: Connection,
  observation: RevisionObservation,
  basePolicy: Record<string, unknown>,
): boolean {
  const { purpose, requiredStages, automaticPresentation } = observation.effectivePolicyManifest
  const stages = stageUnion(requiredStages)
  // Automatic presentation leaves just the deterministic stage due: a policy asking for
  // deterministic and approval then demands the first alone. Stages named in the observation's own
  // manifest must still pass.
  const due = stageUnion(basePolicy.requiredStages).filter(
    stage => automaticPresentation !== true || stage === 'deterministic',
  )
  // An empty list is refused explicitly, because the check of every stage below would be true for
  // it.
  if (purpose !== 'publication' || stages.length === 0 || !due.every(stage => stages.includes(stage))) return false
  if (stages.includes('approval') && !isApproved(connection, observation)) return false
  return stages.every(stage => {
    const scopes = observation.scopes.filter(({ requiredStage }) => requiredStage === stage)
    // A stage without scopes was not examined and so does not pass.
    return scopes.length > 0 && scopes.every(({ verdict }) => verdict === 'pass')
  })
}

function isApproved(connection: Connection, observation: RevisionObservation): boolean {
  const grantId = observation.effectivePolicyManifest.reviewGrantId
  const grant = typeof grantId === 'string' && findGrant(connection, { ...observation, grantId })
  if (!grant) return false
  // One single scope must agree with the grant in all these points; matches spread over several
  // scopes do not add up to an approval.
  return observation.scopes.some(
    scope =>
      scope.requiredStage === 'approval' &&
      scope.evaluatorKind === 'human' &&
      scope.evidenceDerivedFileId === grant.evidenceDerivedFileId &&
      scope.reviewedByPrincipalId === grant.issuedByPrincipalId &&
      scope.reviewerAuthority === grant.reviewerAuthority &&
      scope.reviewedSubjectSha256 === grant.subjectSha256 &&
      scope.reviewedEvidenceSha256 === grant.evidenceSha256,
  )
}

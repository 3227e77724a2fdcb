import { installOnce } from '../store/install-once'
import type {
  DigitalHumanInstance,
  DigitalHumanRuntimePolicy,
  RoleInstance,
  RuntimePromptSnapshot,
  RuntimeSession,
  TeamInstance,
} from './runtime-records'

/** All that binds a session to its digital human. */
export interface RuntimeAggregate {
  instance: DigitalHumanInstance
  session: RuntimeSession
  team: TeamInstance
  role: RoleInstance
  /** Saved as a new revision when both are there. */
  policyRef?: string
  policy?: DigitalHumanRuntimePolicy
}

/** Keeps the digital humans and what binds sessions to them. Each save is one transaction. */
export interface DigitalHumanRuntimeRegistry {
  /** Saves all parts or none. */
  saveRuntimeAggregate(aggregate: RuntimeAggregate): void

  saveDigitalHumanInstance(instance: DigitalHumanInstance): DigitalHumanInstance
  getDigitalHumanInstance(instanceId: string): DigitalHumanInstance | null
  /** The instances of all partners, or of the one with this folder, newest first. */
  listDigitalHumanInstances(workspaceRoot?: string): DigitalHumanInstance[]

  /** Binds the agent session; everything else in the record is derived when it is read. */
  saveSession(session: RuntimeSession): RuntimeSession
  /** Nothing for a session that is not bound to a digital human. */
  getSession(sessionId: string): RuntimeSession | null
  /** Those that are bound, by id. */
  listSessions(): RuntimeSession[]

  saveTeam(team: TeamInstance): TeamInstance
  getTeam(teamId: string): TeamInstance | null
  listTeams(): TeamInstance[]

  saveRole(role: RoleInstance): RoleInstance
  getRole(roleInstanceId: string): RoleInstance | null
  /** Newest first. */
  listRoles(): RoleInstance[]

  /** Adds a revision. The tool snapshots of the digital human's sessions become stale. */
  savePolicy(policyRef: string, policy: DigitalHumanRuntimePolicy): DigitalHumanRuntimePolicy
  /** The newest revision. */
  getPolicy(policyRef: string): DigitalHumanRuntimePolicy | null

  /** For what must outlive the program; the snapshots of usual turns stay in memory. */
  savePromptSnapshot(snapshot: RuntimePromptSnapshot): RuntimePromptSnapshot
  getPromptSnapshot(sessionId: string, snapshotId: string): RuntimePromptSnapshot | null
  /** Newest first. */
  listPromptSnapshots(sessionId: string): RuntimePromptSnapshot[]
}

const store = installOnce<DigitalHumanRuntimeRegistry>(
  'DigitalHumanRuntimeStore is not configured. The main process installs it at start-up.',
)

export const configureDigitalHumanRuntimeStore = store.install
export const getDigitalHumanRuntimeStore = store.reach

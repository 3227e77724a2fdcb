import { SessionAgents } from './agents/session-agents'
import type { SessionServiceClasses } from './create-session-services'
import { PromptAutomations } from './creation/prompt-automations'
import { SessionCreation } from './creation/session-creation'
import { SessionTitles } from './creation/session-titles'
import { DeltaBatcher } from './events/delta-batcher'
import { EventProcessor } from './events/event-processor'
import { SessionEventPublisher } from './events/session-event-publisher'
import { ToolReceipts } from './events/tool-receipts'
import { MemoryDistillation } from './memory/memory-distillation'
import { ConfigBroadcasts } from './registry/config-broadcasts'
import { MessageAnnotations } from './registry/message-annotations'
import { MessageClock } from './registry/message-clock'
import { SessionEdits } from './registry/session-edits'
import { SessionPersistence } from './registry/session-persistence'
import { SessionRegistry } from './registry/session-registry'
import { SessionRemoval } from './registry/session-removal'
import { SessionStartUp } from './registry/session-start-up'
import { Transcript } from './registry/transcript'
import { UnreadTracker } from './registry/unread-tracker'
import { AuthRequests } from './requests/auth-requests'
import { PermissionRequests } from './requests/permission-requests'
import { UserInputRequests } from './requests/user-input-requests'
import { AppToolset } from './settings/app-toolset'
import { SessionConnection } from './settings/session-connection'
import { SessionFolders } from './settings/session-folders'
import { SessionPreferences } from './settings/session-preferences'
import { SessionSources } from './settings/session-sources'
import { WorkspaceWatchers } from './settings/workspace-watchers'
import { IdlePools } from './sources/idle-pools'
import { SessionImport } from './transfer/session-import'
import { SessionSharing } from './transfer/session-sharing'
import { SessionTransfer } from './transfer/session-transfer'
import { BackgroundWork } from './turns/background-work'
import { ContentRun } from './turns/content-run'
import { MessageQueue } from './turns/message-queue'
import { ToolAttachments } from './turns/tool-attachments'
import { TurnContextAssembler } from './turns/turn-context-assembler'
import { TurnEnd } from './turns/turn-end'
import { TurnOrchestrator } from './turns/turn-orchestrator'
import { TurnRunner } from './turns/turn-runner'
import { TurnState } from './turns/turn-state'

/** What the session manager of the program is made of. */
export const SESSION_SERVICE_CLASSES: SessionServiceClasses = {
  clock: MessageClock,
  startUp: SessionStartUp,
  registry: SessionRegistry,
  transcript: Transcript,
  persistence: SessionPersistence,
  publisher: SessionEventPublisher,
  broadcasts: ConfigBroadcasts,
  unread: UnreadTracker,
  edits: SessionEdits,
  removal: SessionRemoval,
  creation: SessionCreation,

  turnState: TurnState,
  turnRunner: TurnRunner,
  turnEnd: TurnEnd,
  messageQueue: MessageQueue,
  turnContext: TurnContextAssembler,
  orchestrator: TurnOrchestrator,
  contentRun: ContentRun,
  background: BackgroundWork,
  agents: SessionAgents,
  events: EventProcessor,
  deltas: DeltaBatcher,
  receipts: ToolReceipts,
  attachments: ToolAttachments,

  userInput: UserInputRequests,
  permissions: PermissionRequests,
  auth: AuthRequests,
  preferences: SessionPreferences,
  connection: SessionConnection,
  sources: SessionSources,
  idlePools: IdlePools,
  folders: SessionFolders,
  toolset: AppToolset,
  watchers: WorkspaceWatchers,

  annotations: MessageAnnotations,
  titles: SessionTitles,
  distillation: MemoryDistillation,
  sharing: SessionSharing,
  automations: PromptAutomations,
  transfer: SessionTransfer,
  bundles: SessionImport,
}

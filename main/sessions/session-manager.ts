/*
 * Builds the services that work on agent sessions, joins them through constructor arguments and
 * offers a chosen set of their methods as bound functions. The wiring sits in field initialisers,
 * which run from top to bottom, so field order is construction order. Registry, persistence and
 * publisher come early because much of the rest takes them; turn state, events and requests
 * follow, then agents, the turn runner, and what creates, removes and transfers sessions. Messages
 * from callers, auth requests, agents and automations meet at the one turn runner, which shares
 * its queue and turn state with the services that end turns.
 */
import { createBackendFromResolvedContext } from '../agent/creation/backend-factory'
import type { AutomationSystem } from '../config/automations/automation-system'
import { BrowserPanes } from './agents/browser-panes'
import { SessionAgents } from './agents/session-agents'
import { PromptAutomations } from './creation/prompt-automations'
import { SessionCreation } from './creation/session-creation'
import { SessionTitles } from './creation/session-titles'
import { DeltaBatcher } from './events/delta-batcher'
import { EventProcessor } from './events/event-processor'
import { SessionEventPublisher } from './events/session-event-publisher'
import { ToolReceipts } from './events/tool-receipts'
import { MemoryDistillation } from './memory/memory-distillation'
import { ConfigBroadcasts } from './registry/config-broadcasts'
import { Conversations } from './registry/conversations'
import { MessageAnnotations } from './registry/message-annotations'
import { MessageClock } from './registry/message-clock'
import { SessionEdits } from './registry/session-edits'
import { SessionPersistence } from './registry/session-persistence'
import { SessionQuit } from './registry/session-quit'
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
import { TurnRetries } from './turns/turn-retries'
import { TurnRunner } from './turns/turn-runner'
import { TurnState } from './turns/turn-state'

/**
 * All agent sessions of this process, and the services that work on them. Each gets the ones that stand above it. The
 * few that need a later one get a function, which looks it up when it is called.
 */
export class SessionManager {
  /**
   * The registry, the agents and the watchers get this same Map object, so an entry set through
   * one reference can be read through the others. Handing one of them a copy would separate them.
   * It stands first because the registry takes it while being built.
   */
  private readonly automationSystems = new Map<string, AutomationSystem>()

  /**
   * The transcript, the retries, the event processor, the turn runner and the tool receipts take
   * this one instance. A second clock for one of them would keep its own state beside this one.
   */
  readonly clock = new MessageClock()
  readonly publisher = new SessionEventPublisher()
  readonly broadcasts = new ConfigBroadcasts(this.publisher)
  readonly registry = new SessionRegistry(this.automationSystems)
  readonly transcript = new Transcript(this.clock)
  readonly persistence = new SessionPersistence(this.transcript)
  readonly unread = new UnreadTracker(this.registry, this.persistence, this.publisher)
  readonly edits = new SessionEdits(this.registry, this.persistence, this.publisher, this.unread)
  readonly browserPanes = new BrowserPanes(this.registry)

  readonly turnState = new TurnState(this.transcript, this.persistence, this.publisher)
  readonly retries = new TurnRetries(this.turnState, this.publisher, this.clock)
  readonly contentRun = new ContentRun(this.registry, this.turnState)
  readonly background = new BackgroundWork(this.registry, this.publisher)
  /**
   * Shared by the event processor, the orchestrator, removal and quit. They must keep getting the
   * same instance, or what one of them hands to it would be out of reach for the others.
   */
  readonly deltas = new DeltaBatcher(this.publisher)
  /**
   * The services are passed as values, read at this moment. Each property named here therefore has
   * to be a field further up; one from below would arrive as undefined and stay so, since the
   * object is not filled in later.
   */
  readonly events = new EventProcessor({
    clock: this.clock,
    transcript: this.transcript,
    persistence: this.persistence,
    publisher: this.publisher,
    deltas: this.deltas,
    edits: this.edits,
    turnState: this.turnState,
    retries: this.retries,
    contentRun: this.contentRun,
    background: this.background,
    browserPanes: this.browserPanes,
  })
  /**
   * The queue and the turn runner need each other: the runner takes the queue in its constructor,
   * and the queue starts turns through the runner. The arrow function breaks the circle, because
   * `this.turnRunner` is read only when a queued entry is run. Passing `this.turnRunner.runTurn`
   * directly would throw here, as the field is still undefined.
   */
  readonly messageQueue = new MessageQueue(
    this.registry,
    this.turnState,
    this.transcript,
    this.persistence,
    this.publisher,
    (session, turn, entry) => this.turnRunner.runTurn(session, turn, entry),
  )
  /**
   * Takes the event processor and the message queue, so it cannot move up to the registry services
   * it otherwise resembles. The auth requests, the connection settings and the titles below take
   * it in turn.
   */
  readonly conversations = new Conversations(
    this.registry,
    this.transcript,
    this.persistence,
    this.publisher,
    this.events,
    this.turnState,
    this.messageQueue,
  )

  readonly userInput = new UserInputRequests(this.registry, this.publisher)
  readonly permissions = new PermissionRequests(this.registry, this.publisher)
  /**
   * Auth leads to agents and agents lead to the turn runner, so the runner cannot exist yet. The
   * last argument looks it up when a message is to be sent.
   */
  readonly auth = new AuthRequests(
    this.registry,
    this.transcript,
    this.conversations,
    this.persistence,
    this.publisher,
    (sessionId, message) => this.turnRunner.sendMessage(sessionId, message),
  )
  readonly preferences = new SessionPreferences(this.registry, this.persistence, this.publisher)
  readonly connection = new SessionConnection(this.registry, this.conversations, this.persistence, this.publisher)
  readonly folders = new SessionFolders(this.registry, this.persistence, this.publisher)
  readonly toolset = new AppToolset(this.registry, this.persistence, this.publisher)
  /**
   * The source settings and the turn runner must share these pools, which is why they are built
   * here and not inside either of them.
   */
  readonly idlePools = new IdlePools(this.registry)
  readonly sources = new SessionSources(this.registry, this.persistence, this.publisher, this.idlePools)
  readonly attachments = new ToolAttachments()
  /**
   * Sits in the middle of two circles: the turn runner and the session creation both take the
   * agents, while agents can send messages and create sessions themselves. Those two calls, and
   * the one that builds a backend, are therefore functions that read `this` at call time. The
   * other entries are plain references to fields above.
   */
  readonly agents = new SessionAgents(
    {
      registry: this.registry,
      transcript: this.transcript,
      persistence: this.persistence,
      publisher: this.publisher,
      edits: this.edits,
      turnState: this.turnState,
      contentRun: this.contentRun,
      attachments: this.attachments,
      permissions: this.permissions,
      preferences: this.preferences,
      auth: this.auth,
      userInput: this.userInput,
      toolset: this.toolset,
      browserPanes: this.browserPanes,
      automationSystems: this.automationSystems,
      // Passes on exactly three arguments. A parameter added to `sendMessage` reaches agents only
      // when it is added here as well.
      sendMessage: (sessionId, message, attachments) => this.turnRunner.sendMessage(sessionId, message, attachments),
      createSession: (workspaceId, options) => this.creation.createSession(workspaceId, options),
    },
    request => this.createBackend(request),
  )

  /**
   * Placed between the agents, which it takes, and the turn runner, which takes it.
   */
  readonly titles = new SessionTitles(
    this.registry,
    this.conversations,
    this.persistence,
    this.publisher,
    this.edits,
    this.agents,
  )
  readonly distillation = new MemoryDistillation(this.registry)
  readonly turnContext = new TurnContextAssembler(this.persistence, this.turnState, this.agents, this.toolset)
  /**
   * Gets the same event processor and batcher that are joined above, so the events of a running
   * turn and the batched deltas go through one pair of objects.
   */
  readonly orchestrator = new TurnOrchestrator(
    this.turnState,
    this.transcript,
    this.persistence,
    this.publisher,
    this.events,
    this.deltas,
  )
  /**
   * Takes the message queue but not the turn runner. Whatever it starts through the queue reaches
   * the runner by the queue's late lookup, which lets this be built first and handed to the
   * runner.
   */
  readonly turnEnd = new TurnEnd({
    turnState: this.turnState,
    events: this.events,
    messageQueue: this.messageQueue,
    contentRun: this.contentRun,
    persistence: this.persistence,
    publisher: this.publisher,
    unread: this.unread,
    edits: this.edits,
    distillation: this.distillation,
    browserPanes: this.browserPanes,
    userInput: this.userInput,
  })
  /**
   * The written type is needed. The initialiser uses `messageQueue` and `agents`, whose own
   * initialisers mention `turnRunner`, so inferring the type would lead the compiler back to this
   * field.
   */
  readonly turnRunner: TurnRunner = new TurnRunner({
    clock: this.clock,
    registry: this.registry,
    conversations: this.conversations,
    transcript: this.transcript,
    persistence: this.persistence,
    publisher: this.publisher,
    edits: this.edits,
    turnState: this.turnState,
    events: this.events,
    turnContext: this.turnContext,
    turnEnd: this.turnEnd,
    orchestrator: this.orchestrator,
    messageQueue: this.messageQueue,
    contentRun: this.contentRun,
    agents: this.agents,
    titles: this.titles,
    preferences: this.preferences,
    userInput: this.userInput,
    idlePools: this.idlePools,
  })

  /**
   * Needs the turn runner, and is needed by creation and import below, so it has to stay between
   * them.
   */
  readonly removal = new SessionRemoval({
    registry: this.registry,
    persistence: this.persistence,
    publisher: this.publisher,
    unread: this.unread,
    turnRunner: this.turnRunner,
    deltas: this.deltas,
    permissions: this.permissions,
    userInput: this.userInput,
    agents: this.agents,
    browserPanes: this.browserPanes,
    background: this.background,
  })
  /**
   * Its type is written out for the same reason as the turn runner's: `agents`, which it takes,
   * refers back to `creation` in a function.
   */
  readonly creation: SessionCreation = new SessionCreation(
    this.registry,
    this.conversations,
    this.persistence,
    this.publisher,
    this.agents,
    this.removal,
  )
  readonly annotations = new MessageAnnotations(this.registry, this.transcript, this.persistence, this.publisher)
  readonly receipts = new ToolReceipts(
    this.clock,
    this.registry,
    this.transcript,
    this.conversations,
    this.persistence,
    this.publisher,
  )
  readonly sharing = new SessionSharing(this.registry, this.persistence, this.publisher, this.edits)
  readonly transfer = new SessionTransfer(
    this.registry,
    this.conversations,
    this.persistence,
    this.creation,
    this.agents,
  )
  /**
   * Takes the removal directly and does without `creation`, unlike the transfer above, so changes
   * to how sessions are created do not reach imports through this wiring.
   */
  readonly bundles = new SessionImport(
    this.registry,
    this.conversations,
    this.persistence,
    this.publisher,
    this.removal,
  )
  readonly automations = new PromptAutomations(this.creation, this.turnRunner)
  /**
   * Takes the automations, which in turn hold creation and the turn runner. That chain forces its
   * place near the end, and quit has to follow because it takes the watchers.
   */
  readonly watchers = new WorkspaceWatchers(this.automationSystems, this.broadcasts, this.sources, this.automations)
  readonly startUp = new SessionStartUp(this.registry, this.unread)
  readonly quit = new SessionQuit({
    registry: this.registry,
    transcript: this.transcript,
    persistence: this.persistence,
    events: this.events,
    deltas: this.deltas,
    permissions: this.permissions,
    userInput: this.userInput,
    watchers: this.watchers,
  })

  // What other subjects of the program ask of sessions. Each is the function itself.
  readonly getSession = this.conversations.getSession.bind(this.conversations)
  /**
   * `bind` reads the method at once and fixes its `this`, so these fields must stay below the
   * services and can be handed around as bare functions. A method replaced on a service afterwards
   * is not picked up here.
   */
  readonly findSessionAttachment = this.conversations.findSessionAttachment.bind(this.conversations)
  readonly getSessionPath = this.registry.getSessionPath.bind(this.registry)
  readonly getWorkspaces = this.registry.getWorkspaces.bind(this.registry)
  readonly getWorkspaceAppRuntimeState = this.registry.getWorkspaceAppRuntimeState.bind(this.registry)
  readonly createSession = this.creation.createSession.bind(this.creation)
  /**
   * No late lookup is needed at this point, as the turn runner has been built. A call made here
   * and one made by an agent end in the same method of the same object.
   */
  readonly sendMessage = this.turnRunner.sendMessage.bind(this.turnRunner)
  readonly cancelProcessing = this.turnRunner.cancelProcessing.bind(this.turnRunner)
  readonly runUtilityCompletion = this.titles.runUtilityCompletion.bind(this.titles)
  readonly getCurrentContentExecutionRunId = this.contentRun.getCurrentContentExecutionRunId.bind(this.contentRun)
  readonly adoptContentExecutionRun = this.contentRun.adoptContentExecutionRun.bind(this.contentRun)
  readonly publishToolReceipt = this.receipts.publishToolReceipt.bind(this.receipts)
  readonly reportUntoldResult = this.receipts.reportUntoldResult.bind(this.receipts)
  readonly getPendingPermissions = this.permissions.getPendingPermissions.bind(this.permissions)
  readonly respondToPermission = this.permissions.respondToPermission.bind(this.permissions)
  readonly getPendingUserInputRequest = this.userInput.getPendingUserInputRequest.bind(this.userInput)
  readonly respondToUserInput = this.userInput.respondToUserInput.bind(this.userInput)
  readonly markWorkspaceAppToolsetsStale = this.toolset.markWorkspaceAppToolsetsStale.bind(this.toolset)
  readonly endShells = this.background.endShells.bind(this.background)
  readonly flushAllSessions = this.quit.flushAllSessions.bind(this.quit)
  readonly cleanup = this.quit.cleanup.bind(this.quit)

  /**
   * The body is empty because the fields do the work. Without an argument, or with undefined, the
   * standard factory is used; another function takes its place for every backend that the agents
   * request. It is read at call time, so it does not matter whether fields or parameter properties
   * are set first.
   */
  constructor(private readonly createBackend = createBackendFromResolvedContext) {}
}

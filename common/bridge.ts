/**
 * Declares everything that passes between the page and the main process. The bridge object
 * `tavrin`, the handlers in the main process and the page's client take their types from here.
 */

import type {
  AccountSessionDescription,
  BrowserSignInBegun,
  BrowserSignInFailure,
  BrowserSignInState,
  ClearDraftRequest,
  CredentialWriteOutcome,
  DraftReadResult,
  DraftRequest,
  DraftResult,
  LogoutResult,
  OperatorJwtDescription,
  ProviderKeysDescription,
  SaveDraftRequest,
} from "./account/account.js";
import type { SaveAccessProfileRequest, SaveAccessProfileResult } from "./agents/access.js";
import type { KnownAgent } from "./agents/agentPrograms.js";
import type {
  AgentAuthState,
  AgentEditResult,
  AgentRegistryRepairResult,
  ApproveLaunchCommandRequest,
  ApproveLaunchCommandResult,
  LaunchAgentRequest,
  LaunchAgentResult,
  LaunchApprovalState,
  LaunchCommandRequest,
  RevokeLaunchCommandResult,
  SaveAgentProfileRequest,
  SetAgentDeclarationRequest,
} from "./agents/agents.js";
import type { ConnectedFiles, ProvisionReport, ProvisionRequest } from "./agents/connectStatus.js";
import type {
  RepositorySettings,
  RepositorySettingsAnswer,
  RepositorySettingsRequest,
} from "./agents/repositorySettings.js";
import type {
  AuthoritySnapshot,
  DisputeRecord,
  FileDisputeRequest,
  Filed,
  OperatorOverride,
  OperatorOverrideRequest,
  ResolutionRecord,
  ResolveDisputeRequest,
} from "./authority/authority.js";
import type {
  DecisionWriteThroughRequest,
  DecisionWriteThroughResult,
} from "./authority/decisionWriteThrough.js";
import type { EvidenceExportRequest, EvidenceExportResult } from "./authority/evidencePack.js";
import type {
  AppendMissionEventRequest,
  MissionListEntry,
  ReplayedMission,
} from "./authority/missions.js";
import type {
  CreatePlanRequest,
  CreatePlanResult,
  OrchestrationStatus,
  RecordAttemptRequest,
  RecordAttemptResult,
} from "./authority/orchestration.js";
import type {
  DependencyReleaseRequest,
  DependencyReleaseResult,
  SignAcceptanceRequest,
  SignAcceptanceResult,
} from "./authority/signedAcceptance.js";
import type {
  ClearLockResult,
  CrashDiagnosis,
  CrashRepairResult,
  DefaultBoardAnswer,
  EventLockDiagnosis,
  ProjectTruthRead,
  RequestedChainCheck,
  SidecarSaveResult,
} from "./board/boardRecord.js";
import type { ContinuityCanonFile } from "./board/canon.js";
import type { DispatchRequest, DispatchResult } from "./board/dispatch.js";
import type { WendrelLinksDocument } from "./board/evidenceLinks.js";
import type {
  AutoRefereeRecordRequest,
  AutoRefereeRecordResult,
  AutoRegroundRequest,
  AutoRegroundResult,
} from "./board/lanes.js";
import type { HandMergeRequest, PromotionRequest, PromotionResult } from "./board/mergeRequest.js";
import type { OpsSnapshot, OwnParts } from "./board/opsSnapshot.js";
import type { CreateTaskRequest, CreateTaskResult } from "./board/packet/newTask.js";
import type { QueueScanRequest, QueueScanResult } from "./board/packet/queueScan.js";
import type {
  ManualReturnRequest,
  ManualReturnResult,
  ReturnReportRequest,
  ReturnReportResult,
} from "./board/packet/returns.js";
import type {
  EvidenceRefRequest,
  EvidenceRefResult,
  PacketEventRequest,
  PacketEventResult,
} from "./board/packetEvents.js";
import type { PacketVerification, PacketVerificationRequest } from "./board/packetVerification.js";
import type { TaskStep, TaskStepsRequest } from "./board/taskSteps.js";
import type { BoundaryRule, BoundarySyncResult } from "./guard/boundaryRules.js";
import type {
  GuardRulesChangeRequest,
  GuardRulesRead,
  GuardRulesSaveResult,
} from "./guard/guardSettings.js";
import type {
  GuardDryRunResult,
  GuardInstallState,
  RecentGuardStatus,
} from "./guard/guardStatus.js";
import type {
  AuditRun,
  AuditSettings,
  DeliveryRecord,
  ListedWebhook,
  RunAuditRequest,
} from "./hosted/audits.js";
import type { ContextProofResult } from "./hosted/contextProof.js";
import type { EvidenceAnswer, EvidenceRequest } from "./hosted/evidence.js";
import type { HostedResult } from "./hosted/hosted.js";
import type {
  FleetCompareRequest,
  FleetComparison,
  FleetReview,
  FleetReviewRequest,
} from "./hosted/hostedReviews.js";
import type { ReconcileAnswer, ReconcileRequest } from "./hosted/reconcile.js";
import type { DriftCompareRequest, DriftCompareResult } from "./hosted/referee.js";
import type {
  GenerateAnswer,
  GenerateApprovalRequest,
  GenerateRequest,
} from "./hosted/roadmapRouting.js";
import type {
  AddSlackConnectorRequest,
  PrepareSlackRequest,
  SendSlackRequest,
  SlackConnection,
  SlackConnectorAdded,
  SlackConnectorRemoved,
  SlackPrepared,
  SlackSent,
} from "./hosted/slack.js";
import type { AnalyticsSendAnswer, AnalyticsWireEvent } from "./hosted/usageEvents.js";
import type {
  ArbitratorRequest,
  NominateRequest,
  NominationOutcome,
  TeamRequest,
  WorkspaceCallResult,
} from "./hosted/workspaces.js";
import type { JsonValue } from "./lib/json.js";
import type { ThemePreference } from "./lib/theme.js";
import type { BoardOverlap } from "./repository/boardOverlap.js";
import type { GitFolderLook, GitFolderRequest } from "./repository/gitFolderLook.js";
import type {
  MakeRepositoryResult,
  RepoIdentities,
  RepoIdentitiesRequest,
  RepositoryInspection,
} from "./repository/repository.js";
import type { GovernorDescription } from "./runs/capacity.js";
import type { ReclaimOutcome, ReclaimRequest, ReclaimSurvey } from "./runs/leftovers.js";
import type {
  ApproveRunCommandRequest,
  RunCheckRequest,
  RunCommandDescription,
  RunCommandRequest,
  RunEventPayload,
  RunStartInput,
} from "./runs/runs.js";
import type { BoardUsage, StartBrake } from "./runs/startBrake.js";
import type { MenuCommand, MenuCommandSource } from "./shell/navigation.js";
import type { LoadedPageValues, PageValueChange, PageValueSaved } from "./shell/pageValues.js";
import type { UpdateState } from "./shell/updates.js";
import type { LaneCopyRequest, LaneDiff } from "./verify/laneDiff.js";
import type { PolicyOutcome } from "./verify/scopePolicy.js";
import type {
  SourceInspection,
  SourceKind,
  SourceScanResult,
  SourceTarget,
} from "./verify/sourceScan.js";
import type { RunningCheck } from "./verify/verification.js";
import type { ProposedConfigWritten, VerifyConfigPreview } from "./verify/verifyProposal.js";

/** Carries the types of a request's arguments and answer. It does nothing when called. */
function call<Signature extends (...args: never) => unknown>(_signature: Signature): void {}

/**
 * One row for each request of the page: the operation of `tavrin`, its channel, its arguments and
 * its answer. `main/shell/handlers/requestHandlers.ts` says how to add one.
 */
export const REQUESTS = {
  // Board folder, packets and record
  pickBoardFolder: ["board:pickFolder", call<() => string | null>],
  connectDefaultBoard: ["board:connectDefaultBoard", call<() => DefaultBoardAnswer>],
  scanBoardFolder: [
    "board:scanFolder",
    call<(folderPath: string, options?: QueueScanRequest) => QueueScanResult>,
  ],
  createTask: ["board:createTask", call<(input: CreateTaskRequest) => CreateTaskResult>],
  appendPacketEvent: [
    "board:appendPacketEvent",
    call<(input: PacketEventRequest) => PacketEventResult>,
  ],
  appendEvidenceRef: [
    "board:appendEvidenceRef",
    call<(input: EvidenceRefRequest) => EvidenceRefResult>,
  ],
  appendAutoReground: [
    "board:appendAutoReground",
    call<(input: AutoRegroundRequest) => AutoRegroundResult>,
  ],
  appendAutoReferee: [
    "board:appendAutoReferee",
    call<(input: AutoRefereeRecordRequest) => AutoRefereeRecordResult>,
  ],
  ingestManualAgentReturn: [
    "board:ingestManualAgentReturn",
    call<(input: ManualReturnRequest) => ManualReturnResult>,
  ],
  dispatchPacket: ["board:dispatchPacket", call<(input: DispatchRequest) => DispatchResult>],
  readOpsSnapshot: ["board:readOpsSnapshot", call<(folderPath: string) => OpsSnapshot>],
  readTaskSteps: ["board:readTaskSteps", call<(input: TaskStepsRequest) => TaskStep[]>],
  readProjectTruth: ["board:readProjectTruth", call<(folderPath: string) => ProjectTruthRead>],
  verifyEventChain: ["board:verifyEventChain", call<(folderPath: string) => RequestedChainCheck>],
  boardLockDiagnosis: [
    "board:lockDiagnosis",
    call<(boardFolderPath: string) => EventLockDiagnosis>,
  ],
  boardClearStaleLock: [
    "board:clearStaleLock",
    call<(boardFolderPath: string, options?: { confirmUnreadable?: boolean }) => ClearLockResult>,
  ],
  boardCrashDiagnosis: ["board:crashDiagnosis", call<(boardFolderPath: string) => CrashDiagnosis>],
  boardRepairCrashLeftovers: [
    "board:repairCrashLeftovers",
    call<(boardFolderPath: string) => CrashRepairResult>,
  ],
  missionLoadMostRecent: [
    "mission:loadMostRecent",
    call<(boardFolderPath: string) => ReplayedMission | null>,
  ],
  missionList: ["mission:list", call<(boardFolderPath: string) => MissionListEntry[]>],
  missionLoad: [
    "mission:load",
    call<(input: { boardFolderPath: string; missionId: string }) => ReplayedMission | null>,
  ],
  missionAppendEvent: [
    "mission:appendEvent",
    call<(request: AppendMissionEventRequest) => { ok: true }>,
  ],
  missionGenerateId: ["mission:generateId", call<() => string>],

  // Lanes, verification and repository configuration
  verifyWorkspace: [
    "board:verifyWorkspace",
    call<(input: PacketVerificationRequest) => PacketVerification>,
  ],
  /** The check that runs in a copy now, or null. */
  runningCheck: ["board:runningCheck", call<(workspacePath: string) => RunningCheck | null>],
  enforcePolicy: ["board:enforcePolicy", call<(input: LaneCopyRequest) => PolicyOutcome>],
  /** Asked before the operator is shown git commands for a folder. */
  lookAtGitFolder: ["board:lookAtGitFolder", call<(input: GitFolderRequest) => GitFolderLook>],
  laneDiff: ["board:laneDiff", call<(input: LaneCopyRequest) => LaneDiff>],
  reconcileLane: ["board:reconcileLane", call<(input: ReconcileRequest) => ReconcileAnswer>],
  promoteLane: ["board:promoteLane", call<(input: PromotionRequest) => PromotionResult>],
  /** The operator says what is his of what a board brought. */
  takeAsOwn: ["board:takeAsOwn", call<(parts: OwnParts) => void>],
  /** The accepted work then counts as merged, although git can't tell. Changes no branch. */
  noteHandMerge: ["board:noteHandMerge", call<(input: HandMergeRequest) => void>],
  signAcceptance: [
    "board:signAcceptance",
    call<(request: SignAcceptanceRequest) => SignAcceptanceResult>,
  ],
  readDependencyRelease: [
    "board:readDependencyRelease",
    call<(request: DependencyReleaseRequest) => DependencyReleaseResult>,
  ],
  readReturnReport: [
    "board:readReturnReport",
    call<(input: ReturnReportRequest) => ReturnReportResult>,
  ],
  repoIdentities: ["board:repoIdentities", call<(input: RepoIdentitiesRequest) => RepoIdentities>],
  generateVerifyConfig: [
    "board:generateVerifyConfig",
    call<(input: { workspacePath: string }) => VerifyConfigPreview>,
  ],
  writeVerifyConfig: [
    "board:writeVerifyConfig",
    call<(input: { workspacePath: string; overwrite?: boolean }) => ProposedConfigWritten>,
  ],

  // Agents
  detectAgents: ["board:detectAgents", call<() => KnownAgent[]>],
  /** The work folder matters, because settings in it can supply a sign-in. */
  probeAgentAuth: [
    "board:probeAgentAuth",
    call<(workFolderPath?: string, agentId?: string) => AgentAuthState[]>,
  ],
  connectedFiles: ["agents:connectedFiles", call<() => ConnectedFiles>],
  provisionAgents: ["agents:provision", call<(input?: ProvisionRequest | null) => ProvisionReport>],
  launchAgent: ["board:launchAgent", call<(input: LaunchAgentRequest) => LaunchAgentResult>],
  approveLaunchCommand: [
    "board:approveLaunchCommand",
    call<(input: ApproveLaunchCommandRequest) => ApproveLaunchCommandResult>,
  ],
  revokeLaunchCommand: [
    "board:revokeLaunchCommand",
    call<(input: LaunchCommandRequest) => RevokeLaunchCommandResult>,
  ],
  launchCommandApprovalState: [
    "board:launchCommandApprovalState",
    call<(input: LaunchCommandRequest) => LaunchApprovalState>,
  ],
  saveAgentProfile: [
    "board:saveAgentProfile",
    call<(input: SaveAgentProfileRequest) => AgentEditResult>,
  ],
  setAgentDeclaration: [
    "board:setAgentDeclaration",
    call<(input: SetAgentDeclarationRequest) => AgentEditResult>,
  ],
  repairAgentRegistryDefaults: [
    "board:repairAgentRegistryDefaults",
    call<
      (boardFolderPath: string, options?: { replaceDamaged: boolean }) => AgentRegistryRepairResult
    >,
  ],
  saveAccessProfile: [
    "board:saveAccessProfile",
    call<(input: SaveAccessProfileRequest) => SaveAccessProfileResult>,
  ],

  // Runs, budget and leftovers
  listAgentRuns: ["run:list", call<(boardFolderPath?: string) => RunEventPayload[]>],
  /** Writes nothing. Fails with a sentence if the run couldn't begin now, whatever its task is. */
  checkAgentRun: ["run:check", call<(input: RunCheckRequest) => void>],
  startAgentRun: ["run:start", call<(input: RunStartInput) => RunEventPayload>],
  /**
   * Cancels a waiting run, or ends every process of a started one and answers when they are gone.
   * Answers false if there was nothing to stop. Fails with a sentence that names any process still
   * alive.
   */
  stopAgentRun: ["run:stop", call<(runId: string) => boolean>],
  retryAgentRun: ["run:retry", call<(runId: string) => RunEventPayload>],
  describeRunCommand: [
    "run:describeCommand",
    call<(input: RunCommandRequest) => RunCommandDescription>,
  ],
  /** What the repository would have the agent's program do. Null if it brings no settings for it. */
  repositorySettings: [
    "run:repositorySettings",
    call<(input: RepositorySettingsRequest) => RepositorySettings | null>,
  ],
  judgeRepositorySettings: [
    "run:judgeRepositorySettings",
    call<(input: RepositorySettingsAnswer) => void>,
  ],
  approveRunCommand: [
    "run:approveCommand",
    call<(input: ApproveRunCommandRequest) => { approved: true }>,
  ],
  syncBoundaryRules: ["boundary:sync", call<(rules: BoundaryRule[]) => BoundarySyncResult>],
  getBudgetCeiling: ["budget:getCeiling", call<() => StartBrake>],
  setBudgetCeiling: ["budget:setCeiling", call<(value: number) => StartBrake>],
  getBoardUsage: ["budget:readUsage", call<(folder: string) => BoardUsage>],
  describeResources: ["resource:describe", call<() => GovernorDescription>],
  surveyResources: ["resource:survey", call<() => ReclaimSurvey>],
  startupResourceSurvey: ["resource:startupSurvey", call<() => ReclaimSurvey | null>],
  reclaimResources: ["resource:reclaim", call<(input: ReclaimRequest) => ReclaimOutcome>],

  // Sources, repositories and files
  pickSourceTarget: [
    "board:pickSourceTarget",
    call<(input: { kind: SourceKind }) => string | null>,
  ],
  inspectSource: ["board:inspectSource", call<(input: SourceTarget) => SourceInspection>],
  scanSource: ["board:scanSource", call<(input: SourceTarget) => SourceScanResult>],
  repositoryExists: [
    "board:repositoryExists",
    call<(input: { path: string }) => { exists: boolean }>,
  ],
  inspectRepository: [
    "board:inspectRepository",
    call<(input: { path: string }) => RepositoryInspection>,
  ],
  boardInRepository: [
    "board:boardInRepository",
    call<(input: { path: string; boardFolderPath: string }) => BoardOverlap | null>,
  ],
  makeRepository: ["board:makeRepository", call<(input: { path: string }) => MakeRepositoryResult>],
  openReference: ["board:openReference", call<(reference: string) => unknown>],
  showItemInFolder: ["board:showItemInFolder", call<(targetPath: string) => true>],
  pickEvidenceFile: ["board:pickEvidenceFile", call<() => string | null>],

  // Command guard
  guardStatus: ["guard:status", call<() => GuardInstallState>],
  guardStatusRecent: ["guard:statusRecent", call<() => RecentGuardStatus>],
  guardDryRun: ["guard:dryRun", call<() => GuardDryRunResult>],
  readGuardRules: ["guardRules:read", call<(boardFolderPath: string) => GuardRulesRead>],
  setGuardRules: ["guardRules:set", call<(input: GuardRulesChangeRequest) => GuardRulesSaveResult>],

  // Authority, continuity and proof
  readAuthoritySnapshot: [
    "authority:readSnapshot",
    call<(boardFolderPath: string) => AuthoritySnapshot>,
  ],
  fileDispute: [
    "authority:fileDispute",
    call<(request: FileDisputeRequest) => Filed<DisputeRecord>>,
  ],
  resolveDispute: [
    "authority:resolveDispute",
    call<(request: ResolveDisputeRequest) => Filed<ResolutionRecord>>,
  ],
  fileOperatorOverride: [
    "authority:fileOperatorOverride",
    call<(request: OperatorOverrideRequest) => Filed<OperatorOverride>>,
  ],
  loadContinuityCanon: [
    "canon:load",
    call<(boardFolderPath: string) => ContinuityCanonFile | null>,
  ],
  saveContinuityCanon: [
    "canon:save",
    call<(boardFolderPath: string, doc: ContinuityCanonFile) => SidecarSaveResult>,
  ],
  loadWendrelLinks: [
    "wendrel:links:load",
    call<(boardFolderPath: string) => WendrelLinksDocument | null>,
  ],
  saveWendrelLinks: [
    "wendrel:links:save",
    call<(boardFolderPath: string, doc: WendrelLinksDocument) => SidecarSaveResult>,
  ],
  evidenceExport: [
    "evidence:export",
    call<(request: EvidenceExportRequest) => EvidenceExportResult>,
  ],
  tavrinDecisionWriteThrough: [
    "tavrin:decision-write-through",
    call<(request: DecisionWriteThroughRequest) => DecisionWriteThroughResult>,
  ],
  orchestrationCreatePlan: [
    "orchestration:createPlan",
    call<(request: CreatePlanRequest) => CreatePlanResult>,
  ],
  orchestrationRecordAttempt: [
    "orchestration:recordAttempt",
    call<(request: RecordAttemptRequest) => RecordAttemptResult>,
  ],
  orchestrationStatus: [
    "orchestration:status",
    call<(request: { boardFolderPath: string }) => OrchestrationStatus>,
  ],

  // Hosted services and outbound integrations
  fleetSynthesize: [
    "fleet:synthesize",
    call<(input: unknown) => HostedResult<{ response: JsonValue }>>,
  ],
  fleetGenerate: ["fleet:generate", call<(input: GenerateRequest) => GenerateAnswer>],
  fleetApproveGenerate: [
    "fleet:approveGenerate",
    call<(input: GenerateApprovalRequest) => GenerateAnswer>,
  ],
  fleetReview: [
    "fleet:review",
    call<(input: FleetReviewRequest) => HostedResult<{ response: FleetReview }>>,
  ],
  fleetCompare: [
    "fleet:compare",
    call<(input: FleetCompareRequest) => HostedResult<{ response: FleetComparison }>>,
  ],
  fleetCredits: ["fleet:credits", call<() => HostedResult<{ wallet: JsonValue }>>],
  verifyContextProof: ["fleet:verifyContextProof", call<(verifyUrl: string) => ContextProofResult>],
  askEvidenceService: ["evidence:ask", call<(request: EvidenceRequest) => EvidenceAnswer>],
  fleetIsAuthConfigured: ["fleet:isAuthConfigured", call<() => boolean>],
  fleetDispatchBroadcast: ["fleet:dispatchBroadcast", call<(input: unknown) => never>],
  driftCompare: [
    "corvane:driftCompare",
    call<(request: DriftCompareRequest) => DriftCompareResult>,
  ],
  teamRequest: ["team:request", call<(input: TeamRequest) => WorkspaceCallResult>],
  arbitratorRequest: [
    "arbitrator:request",
    call<(input: ArbitratorRequest) => WorkspaceCallResult>,
  ],
  arbitratorNominateAcceptedTask: [
    "arbitrator:nominateAcceptedTask",
    call<(input: NominateRequest) => NominationOutcome>,
  ],
  auditRunNow: ["audit:runNow", call<(input: RunAuditRequest) => AuditRun>],
  auditGetSettings: ["audit:getSettings", call<() => AuditSettings>],
  auditSetEnabled: ["audit:setEnabled", call<(enabled: boolean) => { ok: true; enabled: boolean }>],
  automationListWebhooks: ["automation:listWebhooks", call<() => ListedWebhook[]>],
  automationListDeliveries: ["automation:listDeliveries", call<() => DeliveryRecord[]>],
  slackConnectors: ["slack:connectors", call<() => SlackConnection[]>],
  slackAddConnector: [
    "slack:addConnector",
    call<(input: AddSlackConnectorRequest) => SlackConnectorAdded>,
  ],
  slackRemoveConnector: ["slack:removeConnector", call<(id: string) => SlackConnectorRemoved>],
  slackPrepare: ["slack:prepare", call<(input: PrepareSlackRequest) => SlackPrepared>],
  slackSend: ["slack:send", call<(input: SendSlackRequest) => SlackSent>],
  analyticsReady: ["analytics:ready", call<() => boolean>],
  analyticsSend: [
    "analytics:send",
    call<(batch: readonly AnalyticsWireEvent[]) => AnalyticsSendAnswer>,
  ],

  // Account and credentials
  authStatus: ["auth:status", call<() => AccountSessionDescription>],
  beginBrowserSignIn: ["auth:begin-browser", call<() => BrowserSignInBegun | BrowserSignInFailure>],
  pollBrowserSignIn: ["auth:poll-browser", call<() => BrowserSignInState>],
  cancelBrowserSignIn: ["auth:cancel-browser", call<() => { ok: true }>],
  confirmBrowserSignIn: [
    "auth:confirm-browser",
    call<(accept: boolean, confirmationId: string) => BrowserSignInState>,
  ],
  logout: ["auth:logout", call<() => LogoutResult>],
  operatorDescribeJwt: ["operator:describeJwt", call<() => OperatorJwtDescription>],
  operatorSetProviderKey: [
    "operator:setProviderKey",
    call<(provider: string, key: string) => CredentialWriteOutcome>,
  ],
  operatorDescribeProviderKeys: [
    "operator:describeProviderKeys",
    call<() => ProviderKeysDescription>,
  ],
  draftRead: ["drafts:read", call<(input: DraftRequest) => DraftReadResult>],
  draftSave: ["drafts:save", call<(input: SaveDraftRequest) => DraftResult>],
  draftClear: ["drafts:clear", call<(input: ClearDraftRequest) => DraftResult>],

  // What the page keeps on this computer
  loadPageValues: ["values:load", call<() => LoadedPageValues>],
  savePageValue: ["values:save", call<(change: PageValueChange) => PageValueSaved>],

  // Window, notifications and updates
  setThemePreference: ["ui:setTheme", call<(theme: ThemePreference) => { ok: true }>],
  setWindowTitle: ["window:setTitle", call<(title: string) => { ok: boolean }>],
  requestAttention: [
    "window:requestAttention",
    call<(input: { reason: "return" }) => { ok: boolean; flashed: boolean }>,
  ],
  launchFacts: ["window:launchFacts", call<() => LaunchFacts>],
  notifyDrift: [
    "desktop:notifyDrift",
    call<(input: DriftNotificationRequest) => DriftNotificationAnswer>,
  ],
  getUpdateState: ["updates:getState", call<() => UpdateState>],
  checkForUpdates: ["updates:check", call<() => UpdateState>],
  downloadUpdate: ["updates:download", call<() => UpdateState>],
  installUpdate: ["updates:install", call<() => boolean>],
} as const;

type Requests = typeof REQUESTS;

export type RequestOperation = keyof Requests;
export type RequestChannel = Requests[RequestOperation][0];

type RequestOperations = {
  [Operation in keyof Requests]: Parameters<Requests[Operation][1]>[0] extends (
    ...args: infer Args
  ) => infer Answer
    ? (...args: Args) => Promise<Answer>
    : never;
};

/** The type of each channel's answer. */
export type ChannelAnswers = {
  [Operation in RequestOperation as Requests[Operation][0]]: Awaited<
    ReturnType<RequestOperations[Operation]>
  >;
};

type Unsubscribe = () => void;

/** What the page knows from its first moment on. */
export interface PageFacts {
  /** Whether the main process knows the address of a hosted service. */
  readonly hasHostedService: boolean;
}

/** `window.tavrin`, with the `PageFacts` the only object that the page gets from the main process. */
export interface TavrinBridge extends RequestOperations {
  onRunEvent(callback: (event: PushChannels["run:event"]) => void): Unsubscribe;
  onUpdateState(callback: (state: PushChannels["updates:state"]) => void): Unsubscribe;
  onMenuCommand(callback: (command: string, source: MenuCommandSource) => void): Unsubscribe;
  onNotificationOpen(callback: (payload: NotificationOpenPayload) => void): Unsubscribe;
  watchBoardFolder(
    folderPath: string,
    callback: (change: BoardChangedPayload) => void,
  ): Unsubscribe;
}

/** Messages that the main process sends to the page without a request. */
export interface PushChannels {
  "run:event": RunEventPayload;
  "updates:state": UpdateState;
  "menu:command": MenuCommandPayload;
  "notification:open": NotificationOpenPayload;
  "board:changed": BoardChangedPayload;
}

export type PushChannel = keyof PushChannels;

/** Messages from the page that have no answer. */
interface MessageChannels {
  "board:watchFolder": { folderPath: string; subscriptionId: string };
  "board:unwatchFolder": { subscriptionId: string };
}

export type MessageChannel = keyof MessageChannels;

export interface MenuCommandPayload {
  command: MenuCommand;
  source: MenuCommandSource;
}

export interface NotificationOpenPayload {
  taskId: string;
}

export interface BoardChangedPayload {
  folderPath: string;
  queuePath: string;
  /** Relative to the board folder, with forward slashes. */
  filename: string;
  eventType: "rename" | "change";
  /** When the push was sent, ISO-8601 in UTC. */
  at: string;
}

interface LaunchFacts {
  /** The main window reopened where it was last closed. */
  windowRestored: boolean;
  /** For example `windows_11`, `macos_14`, `linux`, `unknown`. */
  osMajor: string;
}

export const DRIFT_NOTIFICATION_KINDS = [
  "first-drift",
  "escalation",
  "mid-flight",
  "conflict",
  "scope-violation",
] as const;

export type DriftNotificationKind = (typeof DRIFT_NOTIFICATION_KINDS)[number];

export interface DriftNotificationRequest {
  title: string;
  body: string;
  taskId?: string;
  kind?: DriftNotificationKind;
}

export type DriftNotificationAnswer = { ok: true } | { ok: false; reason?: string };

/** The beginning of the error text when a request of the page fails. */
export const REMOTE_ERROR_PREFIX = "Error invoking remote method";

/** Precedes the handler's own message. The page removes it before it shows the message. */
export function remoteErrorPrefix(channel: string): string {
  return `${REMOTE_ERROR_PREFIX} '${channel}': `;
}

/**
 * Everything that passes between the page and the main process, declared once. The bridge object
 * `tavrin`, the main process's handlers and the page's client are all typed from here.
 *
 * A subject that is being built replaces the `unknown` of its channels with the types it keeps in
 * `common/`. Arguments are what the page promises to send; a handler receives them as `unknown`
 * and checks them itself.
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
import type {
  AgentAuthState,
  AgentEditResult,
  AgentRegistryRepairResult,
  ApproveLaunchCommandRequest,
  ApproveLaunchCommandResult,
  KnownAgent,
  LaunchAgentRequest,
  LaunchAgentResult,
  LaunchApprovalState,
  LaunchCommandRequest,
  RevokeLaunchCommandResult,
  SaveAgentProfileRequest,
  SetAgentDeclarationRequest,
} from "./agents/agents.js";
import type { ProvisionReport, ProvisionRequest } from "./agents/connectStatus.js";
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
import type { OpsSnapshot } from "./board/opsSnapshot.js";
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
import type { PromotionRequest, PromotionResult } from "./board/promotion.js";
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
  RunCommandDescription,
  RunCommandRequest,
  RunEventPayload,
  RunStartInput,
} from "./runs/runs.js";
import type { BoardUsage } from "./runs/startBrake.js";
import type { MenuCommand, MenuCommandSource } from "./shell/navigation.js";
import type { UpdateState } from "./shell/updates.js";
import type { LaneCopyRequest, LaneDiff } from "./verify/laneDiff.js";
import type { PolicyOutcome } from "./verify/scopePolicy.js";
import type {
  SourceInspection,
  SourceKind,
  SourceScanResult,
  SourceTarget,
} from "./verify/sourceScan.js";
import type { ProposedConfigWritten, VerifyConfigPreview } from "./verify/verifyProposal.js";

interface Request<Args extends unknown[] = [], Answer = unknown> {
  args: Args;
  answer: Answer;
}

export interface RequestChannels {
  // Board folder, packets and record
  "board:pickFolder": Request<[], string | null>;
  "board:connectDefaultBoard": Request<[], DefaultBoardAnswer>;
  "board:scanFolder": Request<[folderPath: string, options?: QueueScanRequest], QueueScanResult>;
  "board:createTask": Request<[input: CreateTaskRequest], CreateTaskResult>;
  "board:appendPacketEvent": Request<[input: PacketEventRequest], PacketEventResult>;
  "board:appendEvidenceRef": Request<[input: EvidenceRefRequest], EvidenceRefResult>;
  "board:appendAutoReground": Request<[input: AutoRegroundRequest], AutoRegroundResult>;
  "board:appendAutoReferee": Request<[input: AutoRefereeRecordRequest], AutoRefereeRecordResult>;
  "board:ingestManualAgentReturn": Request<[input: ManualReturnRequest], ManualReturnResult>;
  "board:dispatchPacket": Request<[input: DispatchRequest], DispatchResult>;
  "board:readOpsSnapshot": Request<[folderPath: string], OpsSnapshot>;
  "board:readProjectTruth": Request<[folderPath: string], ProjectTruthRead>;
  "board:verifyEventChain": Request<[folderPath: string], RequestedChainCheck>;
  "board:lockDiagnosis": Request<[boardFolderPath: string], EventLockDiagnosis>;
  "board:clearStaleLock": Request<
    [boardFolderPath: string, options?: { confirmUnreadable: boolean }],
    ClearLockResult
  >;
  "board:crashDiagnosis": Request<[boardFolderPath: string], CrashDiagnosis>;
  "board:repairCrashLeftovers": Request<[boardFolderPath: string], CrashRepairResult>;
  "mission:loadMostRecent": Request<[boardFolderPath: string], ReplayedMission | null>;
  "mission:list": Request<[boardFolderPath: string], MissionListEntry[]>;
  "mission:load": Request<[{ boardFolderPath: string; missionId: string }], ReplayedMission | null>;
  "mission:appendEvent": Request<[request: AppendMissionEventRequest], { ok: true }>;
  "mission:generateId": Request<[], string>;

  // Lanes, verification and repository configuration
  "board:verifyWorkspace": Request<[input: PacketVerificationRequest], PacketVerification>;
  "board:enforcePolicy": Request<[input: LaneCopyRequest], PolicyOutcome>;
  "board:laneDiff": Request<[input: LaneCopyRequest], LaneDiff>;
  "board:reconcileLane": Request<[input: ReconcileRequest], ReconcileAnswer>;
  "board:promoteLane": Request<[input: PromotionRequest], PromotionResult>;
  "board:signAcceptance": Request<[request: SignAcceptanceRequest], SignAcceptanceResult>;
  "board:readDependencyRelease": Request<
    [request: DependencyReleaseRequest],
    DependencyReleaseResult
  >;
  "board:readReturnReport": Request<[input: ReturnReportRequest], ReturnReportResult>;
  "board:repoIdentities": Request<[input: RepoIdentitiesRequest], RepoIdentities>;
  "board:generateVerifyConfig": Request<[input: { workspacePath: string }], VerifyConfigPreview>;
  "board:writeVerifyConfig": Request<
    [input: { workspacePath: string; overwrite?: boolean }],
    ProposedConfigWritten
  >;

  // Agents
  "board:detectAgents": Request<[], KnownAgent[]>;
  /** With the folder that an agent would work in: its own settings can supply a sign-in. */
  "board:probeAgentAuth": Request<[workFolderPath?: string], AgentAuthState[]>;
  "agents:provision": Request<[input: ProvisionRequest], ProvisionReport>;
  "board:launchAgent": Request<[input: LaunchAgentRequest], LaunchAgentResult>;
  "board:approveLaunchCommand": Request<
    [input: ApproveLaunchCommandRequest],
    ApproveLaunchCommandResult
  >;
  "board:revokeLaunchCommand": Request<[input: LaunchCommandRequest], RevokeLaunchCommandResult>;
  "board:launchCommandApprovalState": Request<[input: LaunchCommandRequest], LaunchApprovalState>;
  "board:saveAgentProfile": Request<[input: SaveAgentProfileRequest], AgentEditResult>;
  "board:setAgentDeclaration": Request<[input: SetAgentDeclarationRequest], AgentEditResult>;
  "board:repairAgentRegistryDefaults": Request<
    [boardFolderPath: string],
    AgentRegistryRepairResult
  >;
  "board:saveAccessProfile": Request<[input: SaveAccessProfileRequest], SaveAccessProfileResult>;

  // Runs, budget and leftovers
  "run:list": Request<[boardFolderPath?: string], RunEventPayload[]>;
  "run:start": Request<[input: RunStartInput], RunEventPayload>;
  "run:stop": Request<[runId: string], boolean>;
  "run:retry": Request<[runId: string], RunEventPayload>;
  "run:describeCommand": Request<[input: RunCommandRequest], RunCommandDescription>;
  "run:approveCommand": Request<[input: ApproveRunCommandRequest], { approved: true }>;
  "boundary:sync": Request<[rules: BoundaryRule[]], BoundarySyncResult>;
  "budget:getCeiling": Request<[], number>;
  "budget:setCeiling": Request<[value: number], number>;
  "budget:readUsage": Request<[folder: string], BoardUsage>;
  "resource:describe": Request<[], GovernorDescription>;
  "resource:survey": Request<[], ReclaimSurvey>;
  "resource:startupSurvey": Request<[], ReclaimSurvey | null>;
  "resource:reclaim": Request<[input: ReclaimRequest], ReclaimOutcome>;

  // Sources, repositories and files
  "board:pickSourceTarget": Request<[input: { kind: SourceKind }], string | null>;
  "board:inspectSource": Request<[input: SourceTarget], SourceInspection>;
  "board:scanSource": Request<[input: SourceTarget], SourceScanResult>;
  "board:repositoryExists": Request<[input: { path: string }], { exists: boolean }>;
  "board:inspectRepository": Request<[input: { path: string }], RepositoryInspection>;
  "board:makeRepository": Request<[input: { path: string }], MakeRepositoryResult>;
  "board:openReference": Request<[reference: string]>;
  "board:showItemInFolder": Request<[targetPath: string], true>;
  "board:pickEvidenceFile": Request<[], string | null>;

  // Command guard
  "guard:status": Request<[], GuardInstallState>;
  "guard:statusRecent": Request<[], RecentGuardStatus>;
  "guard:dryRun": Request<[], GuardDryRunResult>;
  "guardRules:read": Request<[input: { boardFolderPath: string }], GuardRulesRead>;
  "guardRules:set": Request<[input: GuardRulesChangeRequest], GuardRulesSaveResult>;

  // Authority, continuity and proof
  "authority:readSnapshot": Request<[boardFolderPath: string], AuthoritySnapshot>;
  "authority:fileDispute": Request<[request: FileDisputeRequest], Filed<DisputeRecord>>;
  "authority:resolveDispute": Request<[request: ResolveDisputeRequest], Filed<ResolutionRecord>>;
  "authority:fileOperatorOverride": Request<
    [request: OperatorOverrideRequest],
    Filed<OperatorOverride>
  >;
  "canon:load": Request<[boardFolderPath: string], ContinuityCanonFile | null>;
  "canon:save": Request<[boardFolderPath: string, doc: ContinuityCanonFile], SidecarSaveResult>;
  "wendrel:links:load": Request<[boardFolderPath: string], WendrelLinksDocument | null>;
  "wendrel:links:save": Request<
    [boardFolderPath: string, doc: WendrelLinksDocument],
    SidecarSaveResult
  >;
  "evidence:export": Request<[request: EvidenceExportRequest], EvidenceExportResult>;
  "tavrin:decision-write-through": Request<
    [request: DecisionWriteThroughRequest],
    DecisionWriteThroughResult
  >;
  "orchestration:createPlan": Request<[request: CreatePlanRequest], CreatePlanResult>;
  "orchestration:recordAttempt": Request<[request: RecordAttemptRequest], RecordAttemptResult>;
  "orchestration:status": Request<[request: { boardFolderPath: string }], OrchestrationStatus>;

  // Hosted services and outbound integrations
  "fleet:synthesize": Request<[input: unknown], HostedResult<{ response: JsonValue }>>;
  "fleet:generate": Request<[input: GenerateRequest], GenerateAnswer>;
  "fleet:approveGenerate": Request<[input: GenerateApprovalRequest], GenerateAnswer>;
  "fleet:review": Request<[input: FleetReviewRequest], HostedResult<{ response: FleetReview }>>;
  "fleet:compare": Request<
    [input: FleetCompareRequest],
    HostedResult<{ response: FleetComparison }>
  >;
  "fleet:credits": Request<[], HostedResult<{ wallet: JsonValue }>>;
  "fleet:verifyContextProof": Request<[verifyUrl: string], ContextProofResult>;
  "fleet:isAuthConfigured": Request<[], boolean>;
  "fleet:dispatchBroadcast": Request<[input: unknown], never>;
  "corvane:driftCompare": Request<[request: DriftCompareRequest], DriftCompareResult>;
  "team:request": Request<[input: TeamRequest], WorkspaceCallResult>;
  "arbitrator:request": Request<[input: ArbitratorRequest], WorkspaceCallResult>;
  "arbitrator:nominateAcceptedTask": Request<[input: NominateRequest], NominationOutcome>;
  "audit:runNow": Request<[input: RunAuditRequest], AuditRun>;
  "audit:getSettings": Request<[], AuditSettings>;
  "audit:setEnabled": Request<[enabled: boolean], { ok: true; enabled: boolean }>;
  "automation:listWebhooks": Request<[], ListedWebhook[]>;
  "automation:listDeliveries": Request<[], DeliveryRecord[]>;
  "slack:connectors": Request<[], SlackConnection[]>;
  "slack:addConnector": Request<[input: AddSlackConnectorRequest], SlackConnectorAdded>;
  "slack:removeConnector": Request<[id: string], SlackConnectorRemoved>;
  "slack:prepare": Request<[input: PrepareSlackRequest], SlackPrepared>;
  "slack:send": Request<[input: SendSlackRequest], SlackSent>;
  "analytics:ready": Request<[], boolean>;
  "analytics:send": Request<[batch: readonly AnalyticsWireEvent[]], AnalyticsSendAnswer>;

  // Account and credentials
  "auth:status": Request<[], AccountSessionDescription>;
  "auth:begin-browser": Request<[], BrowserSignInBegun | BrowserSignInFailure>;
  "auth:poll-browser": Request<[], BrowserSignInState>;
  "auth:cancel-browser": Request<[], { ok: true }>;
  "auth:confirm-browser": Request<
    [accept: boolean | null, confirmationId: string | null],
    BrowserSignInState
  >;
  "auth:logout": Request<[], LogoutResult>;
  "operator:describeJwt": Request<[], OperatorJwtDescription>;
  "operator:setProviderKey": Request<[provider: string, key: string], CredentialWriteOutcome>;
  "operator:describeProviderKeys": Request<[], ProviderKeysDescription>;
  "drafts:read": Request<[input: DraftRequest], DraftReadResult>;
  "drafts:save": Request<[input: SaveDraftRequest], DraftResult>;
  "drafts:clear": Request<[input: ClearDraftRequest], DraftResult>;

  // Window, notifications and updates
  "ui:setTheme": Request<[input: { theme: ThemePreference }], { ok: true }>;
  "window:setTitle": Request<[input: { title: string }], { ok: boolean }>;
  "window:requestAttention": Request<
    [input: { reason: "return" }],
    { ok: boolean; flashed: boolean }
  >;
  "window:launchFacts": Request<[], LaunchFacts>;
  "desktop:notifyDrift": Request<[input: DriftNotificationRequest], DriftNotificationAnswer>;
  "updates:getState": Request<[], UpdateState>;
  "updates:check": Request<[], UpdateState>;
  "updates:download": Request<[], UpdateState>;
  "updates:install": Request<[], boolean>;
}

export type RequestChannel = keyof RequestChannels;
export type ChannelArgs<C extends RequestChannel> = RequestChannels[C]["args"];
export type ChannelAnswer<C extends RequestChannel> = RequestChannels[C]["answer"];

/** The request operations of `tavrin`, each fixed to its own channel. */
export const REQUEST_OPERATIONS = {
  pickBoardFolder: "board:pickFolder",
  connectDefaultBoard: "board:connectDefaultBoard",
  scanBoardFolder: "board:scanFolder",
  createTask: "board:createTask",
  appendPacketEvent: "board:appendPacketEvent",
  appendEvidenceRef: "board:appendEvidenceRef",
  appendAutoReground: "board:appendAutoReground",
  appendAutoReferee: "board:appendAutoReferee",
  ingestManualAgentReturn: "board:ingestManualAgentReturn",
  dispatchPacket: "board:dispatchPacket",
  readOpsSnapshot: "board:readOpsSnapshot",
  readProjectTruth: "board:readProjectTruth",
  verifyEventChain: "board:verifyEventChain",
  boardLockDiagnosis: "board:lockDiagnosis",
  boardClearStaleLock: "board:clearStaleLock",
  boardCrashDiagnosis: "board:crashDiagnosis",
  boardRepairCrashLeftovers: "board:repairCrashLeftovers",
  missionLoadMostRecent: "mission:loadMostRecent",
  missionList: "mission:list",
  missionLoad: "mission:load",
  missionAppendEvent: "mission:appendEvent",
  missionGenerateId: "mission:generateId",

  verifyWorkspace: "board:verifyWorkspace",
  enforcePolicy: "board:enforcePolicy",
  laneDiff: "board:laneDiff",
  reconcileLane: "board:reconcileLane",
  promoteLane: "board:promoteLane",
  signAcceptance: "board:signAcceptance",
  readDependencyRelease: "board:readDependencyRelease",
  readReturnReport: "board:readReturnReport",
  repoIdentities: "board:repoIdentities",
  generateVerifyConfig: "board:generateVerifyConfig",
  writeVerifyConfig: "board:writeVerifyConfig",

  detectAgents: "board:detectAgents",
  probeAgentAuth: "board:probeAgentAuth",
  provisionAgents: "agents:provision",
  launchAgent: "board:launchAgent",
  approveLaunchCommand: "board:approveLaunchCommand",
  revokeLaunchCommand: "board:revokeLaunchCommand",
  launchCommandApprovalState: "board:launchCommandApprovalState",
  saveAgentProfile: "board:saveAgentProfile",
  setAgentDeclaration: "board:setAgentDeclaration",
  repairAgentRegistryDefaults: "board:repairAgentRegistryDefaults",
  saveAccessProfile: "board:saveAccessProfile",

  listAgentRuns: "run:list",
  startAgentRun: "run:start",
  stopAgentRun: "run:stop",
  retryAgentRun: "run:retry",
  describeRunCommand: "run:describeCommand",
  approveRunCommand: "run:approveCommand",
  syncBoundaryRules: "boundary:sync",
  getBudgetCeiling: "budget:getCeiling",
  setBudgetCeiling: "budget:setCeiling",
  getBoardUsage: "budget:readUsage",
  describeResources: "resource:describe",
  surveyResources: "resource:survey",
  startupResourceSurvey: "resource:startupSurvey",
  reclaimResources: "resource:reclaim",

  pickSourceTarget: "board:pickSourceTarget",
  inspectSource: "board:inspectSource",
  scanSource: "board:scanSource",
  repositoryExists: "board:repositoryExists",
  inspectRepository: "board:inspectRepository",
  makeRepository: "board:makeRepository",
  openReference: "board:openReference",
  showItemInFolder: "board:showItemInFolder",
  pickEvidenceFile: "board:pickEvidenceFile",

  guardStatus: "guard:status",
  guardStatusRecent: "guard:statusRecent",
  guardDryRun: "guard:dryRun",
  readGuardRules: "guardRules:read",
  setGuardRules: "guardRules:set",

  readAuthoritySnapshot: "authority:readSnapshot",
  fileDispute: "authority:fileDispute",
  resolveDispute: "authority:resolveDispute",
  fileOperatorOverride: "authority:fileOperatorOverride",
  loadContinuityCanon: "canon:load",
  saveContinuityCanon: "canon:save",
  loadWendrelLinks: "wendrel:links:load",
  saveWendrelLinks: "wendrel:links:save",
  evidenceExport: "evidence:export",
  tavrinDecisionWriteThrough: "tavrin:decision-write-through",
  orchestrationCreatePlan: "orchestration:createPlan",
  orchestrationRecordAttempt: "orchestration:recordAttempt",
  orchestrationStatus: "orchestration:status",

  fleetSynthesize: "fleet:synthesize",
  fleetGenerate: "fleet:generate",
  fleetApproveGenerate: "fleet:approveGenerate",
  fleetReview: "fleet:review",
  fleetCompare: "fleet:compare",
  fleetCredits: "fleet:credits",
  verifyContextProof: "fleet:verifyContextProof",
  fleetIsAuthConfigured: "fleet:isAuthConfigured",
  fleetDispatchBroadcast: "fleet:dispatchBroadcast",
  driftCompare: "corvane:driftCompare",
  teamRequest: "team:request",
  arbitratorRequest: "arbitrator:request",
  arbitratorNominateAcceptedTask: "arbitrator:nominateAcceptedTask",
  auditRunNow: "audit:runNow",
  auditGetSettings: "audit:getSettings",
  auditSetEnabled: "audit:setEnabled",
  automationListWebhooks: "automation:listWebhooks",
  automationListDeliveries: "automation:listDeliveries",
  slackConnectors: "slack:connectors",
  slackAddConnector: "slack:addConnector",
  slackRemoveConnector: "slack:removeConnector",
  slackPrepare: "slack:prepare",
  slackSend: "slack:send",
  analyticsReady: "analytics:ready",
  analyticsSend: "analytics:send",

  authStatus: "auth:status",
  beginBrowserSignIn: "auth:begin-browser",
  pollBrowserSignIn: "auth:poll-browser",
  cancelBrowserSignIn: "auth:cancel-browser",
  confirmBrowserSignIn: "auth:confirm-browser",
  logout: "auth:logout",
  operatorDescribeJwt: "operator:describeJwt",
  operatorSetProviderKey: "operator:setProviderKey",
  operatorDescribeProviderKeys: "operator:describeProviderKeys",
  draftRead: "drafts:read",
  draftSave: "drafts:save",
  draftClear: "drafts:clear",

  setThemePreference: "ui:setTheme",
  setWindowTitle: "window:setTitle",
  requestAttention: "window:requestAttention",
  launchFacts: "window:launchFacts",
  notifyDrift: "desktop:notifyDrift",
  getUpdateState: "updates:getState",
  checkForUpdates: "updates:check",
  downloadUpdate: "updates:download",
  installUpdate: "updates:install",
} as const satisfies Record<string, RequestChannel>;

type Operations = typeof REQUEST_OPERATIONS;
type OperationWithout = Exclude<RequestChannel, Operations[keyof Operations]>;
/** Does not compile while a channel has no operation. */
const everyChannelHasAnOperation: [OperationWithout] extends [never] ? true : OperationWithout =
  true;
void everyChannelHasAnOperation;

export const REQUEST_CHANNELS: readonly RequestChannel[] = Object.values(REQUEST_OPERATIONS);

type Operation<C extends RequestChannel> = (...args: ChannelArgs<C>) => Promise<ChannelAnswer<C>>;
type Unsubscribe = () => void;

/** Operations whose arguments the bridge puts into shape before it sends them. */
interface ShapedOperations {
  scanBoardFolder(
    folderPath: string,
    options?: QueueScanRequest,
  ): Promise<ChannelAnswer<"board:scanFolder">>;
  boardClearStaleLock(
    boardFolderPath: string,
    options?: { confirmUnreadable?: boolean },
  ): Promise<ChannelAnswer<"board:clearStaleLock">>;
  confirmBrowserSignIn(
    accept: boolean,
    confirmationId: string,
  ): Promise<ChannelAnswer<"auth:confirm-browser">>;
  provisionAgents(
    input?: ChannelArgs<"agents:provision">[0] | null,
  ): Promise<ChannelAnswer<"agents:provision">>;
  readGuardRules(boardFolderPath: string): Promise<ChannelAnswer<"guardRules:read">>;
  setThemePreference(theme: ThemePreference): Promise<ChannelAnswer<"ui:setTheme">>;
  setWindowTitle(title: string): Promise<ChannelAnswer<"window:setTitle">>;
}

type PlainOperations = {
  [O in Exclude<keyof Operations, keyof ShapedOperations>]: Operation<Operations[O]>;
};

/** The one object the page gets from the main process: `window.tavrin`. */
export interface TavrinBridge extends PlainOperations, ShapedOperations {
  onRunEvent(callback: (event: PushChannels["run:event"]) => void): Unsubscribe;
  onUpdateState(callback: (state: PushChannels["updates:state"]) => void): Unsubscribe;
  onMenuCommand(callback: (command: string, source: MenuCommandSource) => void): Unsubscribe;
  onNotificationOpen(callback: (payload: NotificationOpenPayload) => void): Unsubscribe;
  watchBoardFolder(
    folderPath: string,
    callback: (change: BoardChangedPayload) => void,
  ): Unsubscribe;
}

/** What the main process sends to the page unasked. */
export interface PushChannels {
  "run:event": RunEventPayload;
  "updates:state": UpdateState;
  "menu:command": MenuCommandPayload;
  "notification:open": NotificationOpenPayload;
  "board:changed": BoardChangedPayload;
}

export type PushChannel = keyof PushChannels;

/** What the page tells the main process without waiting for an answer. */
export interface MessageChannels {
  "board:watchFolder": { folderPath: string; subscriptionId: string };
  "board:unwatchFolder": { subscriptionId: string };
}

export type MessageChannel = keyof MessageChannels;

export const MESSAGE_CHANNELS: readonly MessageChannel[] = [
  "board:watchFolder",
  "board:unwatchFolder",
];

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

export interface LaunchFacts {
  /** The main window opened at the place where it was left. */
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

/** The first words of the error that a failed page request ends with. */
export const REMOTE_ERROR_PREFIX = "Error invoking remote method";

/** Stands before the handler's own message; the page strips it before it shows the sentence. */
export function remoteErrorPrefix(channel: string): string {
  return `${REMOTE_ERROR_PREFIX} '${channel}': `;
}

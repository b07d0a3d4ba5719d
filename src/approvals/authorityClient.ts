import { createStore, type StoreApi } from "zustand/vanilla";
import type {
  AuthoritySnapshot,
  DisputeRecord,
  FileDisputeRequest,
  OperatorOverride,
  ResolutionRecord,
} from "../../common/authority/authority.js";
import type { TavrinBridge } from "../../common/bridge.js";
import { withoutSecrets } from "../../common/lib/redaction.js";
import { errorWhyText } from "../board/boardStatus.js";
import { boardClient } from "../board/useBoard.js";
import { projectOfTask } from "../lanes/projectOfTask.js";
import { plainErrorText, sentenceText } from "../lib/errorTexts.js";
import { keepUnchanged } from "../lib/keepUnchanged.js";
import { type ActOutcome, sendAct } from "../lib/sendAct.js";
import { projectsStore } from "../project/projectsStore.js";

/** The disputes of one board, the rules that settle them, and the operator's actions on them. */
export interface Authority {
  snapshot: AuthoritySnapshot | null;
  reading: boolean;
  error: string | null;
  /** A note about the last action, which succeeded. */
  status: string | null;
  /** The dispute being settled now. */
  settlingId: string | null;
  refresh: () => Promise<void>;
  /** Returns why the dispute wasn't filed, or null if it was. */
  fileDispute: (dispute: NewDispute) => Promise<string | null>;
  /** Lets the board's rules decide the dispute. Returns whether it is settled now. */
  resolve: (dispute: DisputeRecord) => Promise<boolean>;
  /** Records the operator's own ruling on the question, and settles the dispute with it. */
  rule: (dispute: DisputeRecord, verdict: string) => Promise<boolean>;
  /** Opens a file, a folder or a web address in another program. */
  open: (reference: string) => Promise<boolean>;
  openCanonFolder: () => Promise<void>;
}

export type NewDispute = Required<
  Pick<FileDisputeRequest, "taskId" | "question" | "tags" | "candidates">
>;

type Bridge = Pick<
  TavrinBridge,
  | "readAuthoritySnapshot"
  | "fileDispute"
  | "resolveDispute"
  | "fileOperatorOverride"
  | "openReference"
>;

export function createAuthority(bridge: Bridge, boardFolderPath: string): StoreApi<Authority> {
  let newestRead = 0;

  const store = createStore<Authority>()((set, get) => ({
    snapshot: null,
    // The first read starts at once. Until it is done, the page mustn't look as if it showed
    // everything.
    reading: true,
    error: null,
    status: null,
    settlingId: null,

    async refresh() {
      await read().catch((error: unknown) => set({ error: plainErrorText(error) }));
    },

    async fileDispute(dispute) {
      set({ status: null });
      const place = { boardFolderPath, ops: boardClient.getState().opsSnapshot };
      const project = projectOfTask(projectsStore.getState().list(), place, dispute.taskId);
      const filing = { ...dispute, ...(project && { projectId: project.id }), boardFolderPath };
      const end = await act(
        () => bridge.fileDispute({ ...filing, filedBy: "operator" }),
        ({ disputes }, since) =>
          disputes.some((filed) => filed.filedAt >= since && isSameDispute(filed, dispute)),
      );
      return end.problem;
    },

    async resolve(dispute) {
      return await settle(dispute, () => resolveByRules(dispute));
    },

    async rule(dispute, verdict) {
      const { id: disputeId, question } = dispute;
      return await settle(dispute, async () => {
        const ruled = await act(
          () =>
            bridge.fileOperatorOverride({
              boardFolderPath,
              disputeId,
              question,
              verdict,
              filedBy: "operator",
            }),
          ({ operatorOverrides }, since) =>
            operatorOverrides.some(
              (ruling: OperatorOverride) =>
                ruling.at >= since &&
                ruling.question === question.trim() &&
                ruling.verdict === withoutSecrets(verdict),
            ),
        );
        return ruled.problem ?? (await resolveByRules(dispute));
      });
    },

    async open(reference) {
      set({ error: null });
      const outcome = await sendAct(() => bridge.openReference(reference));
      if (outcome.kind !== "done") set({ error: outcome.message });
      return outcome.kind === "done";
    },

    async openCanonFolder() {
      const { snapshot, open } = get();
      if (!snapshot || (await open(snapshot.canonRoot)) || !(await open(boardFolderPath))) return;
      set({
        error:
          "There is no canon folder yet — the board folder is open; create a canon folder inside it and add a .md rule.",
      });
    },
  }));

  async function read(): Promise<AuthoritySnapshot> {
    newestRead += 1;
    const mine = newestRead;
    store.setState({ reading: true, error: null });
    try {
      const snapshot = await bridge.readAuthoritySnapshot(boardFolderPath);
      if (mine === newestRead) {
        store.setState(({ snapshot: held }) => ({ snapshot: keepUnchanged(held, snapshot) }));
      }
      return snapshot;
    } finally {
      if (mine === newestRead) store.setState({ reading: false });
    }
  }

  /**
   * Each action writes its file first and the record second, so one that failed may still have
   * taken effect. Sending it again would file a second dispute or a second ruling. That is why the
   * result is read back.
   */
  async function act(
    send: () => Promise<unknown>,
    isSaved: (snapshot: AuthoritySnapshot, since: string) => boolean,
  ): Promise<{ problem: string | null }> {
    const since = new Date().toISOString();
    const outcome: ActOutcome<unknown> = await sendAct(send);
    const snapshot = await read().catch((error: unknown) => {
      if (outcome.kind === "done") store.setState({ error: plainErrorText(error) });
      return null;
    });
    if (outcome.kind === "done") {
      if (outcome.warning) addStatus(outcome.warning);
      return { problem: null };
    }
    const message = errorWhyText(outcome.message);
    if (!snapshot) {
      return {
        problem: `${sentenceText(message)} It may have been saved all the same. Refresh before you try again.`,
      };
    }
    if (!isSaved(snapshot, since)) return { problem: message };
    addStatus(`Saved on the board, but not on its record: ${outcome.message}`);
    return { problem: null };
  }

  async function resolveByRules({ id: disputeId }: DisputeRecord): Promise<string | null> {
    const { problem } = await act(
      () => bridge.resolveDispute({ boardFolderPath, disputeId }),
      ({ resolutions }, since) =>
        resolutions.some(
          (resolution: ResolutionRecord) =>
            resolution.disputeId === disputeId && resolution.resolvedAt >= since,
        ),
    );
    return problem;
  }

  async function settle(
    { id }: DisputeRecord,
    work: () => Promise<string | null>,
  ): Promise<boolean> {
    if (store.getState().settlingId !== null) return false;
    store.setState({ settlingId: id, status: null, error: null });
    const problem = await work();
    store.setState({ settlingId: null, ...(problem !== null && { error: problem }) });
    return problem === null;
  }

  /** Keeps both texts when two steps of one action have something to report. */
  function addStatus(text: string): void {
    store.setState(({ status }) => ({
      status: status === null || status === text ? text : `${status} ${text}`,
    }));
  }
  return store;
}

function isSameDispute(filed: DisputeRecord, { taskId, question, candidates }: NewDispute) {
  return (
    filed.taskId === taskId &&
    // The question is stored without credentials, so it is compared that way.
    filed.question === withoutSecrets(question) &&
    filed.candidates.length === candidates.length &&
    filed.candidates.every(
      ({ agent, position }, at) =>
        agent === candidates[at]?.agent && position === withoutSecrets(candidates[at]?.position),
    )
  );
}

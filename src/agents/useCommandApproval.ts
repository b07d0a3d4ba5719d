/**
 * Lets the operator approve commands that are stored on the board, where agents can change them.
 * The approval contains a fingerprint of the text that he was shown.
 */
import { useCallback, useEffect, useRef, useState } from "react";
import type { TavrinBridge } from "../../common/bridge.js";
import { sentenceText } from "../lib/errorTexts.js";

/** Reads and approves one command. Create it only once for each board and agent. */
export interface CommandSource {
  read(): Promise<ShownCommand>;
  /** Null when the command was approved, otherwise the reason why not. */
  approve(fingerprint: string): Promise<string | null>;
  revoke?(): Promise<void>;
}

export interface ShownCommand {
  /** Null when the agent has no command of its own, so that nothing needs approval. */
  text: string | null;
  fingerprint: string | null;
  approved: boolean;
}

/** The command that opens an agent's own program. */
export function launchCommandSource(
  bridge: TavrinBridge,
  boardFolderPath: string,
  agentId: string,
): CommandSource {
  const lane = { boardFolderPath, agentId };
  return {
    async read() {
      const { needsApproval, approved, command, folder, fingerprint } =
        await bridge.launchCommandApprovalState(lane);
      const text = folder === null ? command : `${command}\n\nin ${folder}`;
      return { text: needsApproval ? text : null, fingerprint, approved };
    },
    async approve(fingerprint) {
      const answer = await bridge.approveLaunchCommand({ ...lane, fingerprint });
      return answer.approved ? null : answer.reason;
    },
    async revoke() {
      await bridge.revokeLaunchCommand(lane);
    },
  };
}

/** The command with which the console runs an agent. */
export function runCommandSource(
  bridge: TavrinBridge,
  boardFolderPath: string,
  agentId: string,
): CommandSource {
  const lane = { boardFolderPath, agentId };
  return {
    async read() {
      const { approved, command, fingerprint } = await bridge.describeRunCommand(lane);
      return { text: command && JSON.stringify(command, null, 2), fingerprint, approved };
    },
    async approve(fingerprint) {
      await bridge.approveRunCommand({ ...lane, fingerprint });
      return null;
    },
  };
}

export interface CommandApprovalState {
  /** Null until it was read. */
  command: ShownCommand | null;
  /** Why the last read or approval failed. */
  problem: string | null;
  changing: "approving" | "revoking" | null;
  /** The command may run. */
  ready: boolean;
  approve(): void;
  revoke(): void;
}

/** `version` must change whenever the command may have changed, so that it is read again. */
export function useCommandApproval(
  source: CommandSource | null,
  version?: string,
): CommandApprovalState {
  const [command, setCommand] = useState<ShownCommand | null>(null);
  const [unread, setUnread] = useState<string | null>(null);
  /** Kept when the command is read again, because it may be about exactly that change. */
  const [refusal, setRefusal] = useState<string | null>(null);
  const [changing, setChanging] = useState<CommandApprovalState["changing"]>(null);
  const shown = useRef<CommandSource | null>(null);
  /** Numbers the reads, so that late answers can be dropped. */
  const look = useRef(0);

  const read = useCallback(async (from: CommandSource) => {
    look.current += 1;
    const mine = look.current;
    const answer = await from.read().catch(sentenceText);
    if (mine !== look.current) return;
    const failed = typeof answer === "string";
    setCommand(failed ? null : answer);
    setUnread(failed ? answer : null);
  }, []);

  useEffect(() => {
    shown.current = source;
    setCommand(null);
    setUnread(null);
    setRefusal(null);
    setChanging(null);
    return () => {
      shown.current = null;
    };
  }, [source]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: read again when the stored command may have changed
  useEffect(() => {
    // The last answer stays until the next one is there, or a press in between would be lost.
    if (source) void read(source);
    return () => {
      look.current += 1;
    };
  }, [source, version, read]);

  async function change(kind: "approving" | "revoking", act: () => Promise<string | null>) {
    if (!source || changing) return;
    setChanging(kind);
    const reason = await act().catch(sentenceText);
    if (shown.current === source) await read(source);
    if (shown.current !== source) return;
    setRefusal(reason);
    setChanging(null);
  }

  const { fingerprint = null } = command ?? {};
  return {
    command,
    problem: refusal ?? unread,
    changing,
    ready: command !== null && (command.text === null || command.approved),
    approve() {
      if (fingerprint) {
        void change("approving", async () => (await source?.approve(fingerprint)) ?? null);
      }
    },
    revoke() {
      void change("revoking", async () => {
        await source?.revoke?.();
        return null;
      });
    },
  };
}

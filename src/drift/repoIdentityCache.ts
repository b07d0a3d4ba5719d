/**
 * Remembers which repository each work folder belongs to. Looking this up is slow, so each folder
 * is requested only once, and callers wait only briefly. Until the answer arrives, the repository
 * counts as unknown.
 */
import type { TavrinBridge } from "../../common/bridge.js";
import type { RepoIdentities } from "../../common/repository/repository.js";
import type { PacketRecord } from "../board/packetRecord.js";
import { type RepositoryIdentities, workspacesNeedingIdentity } from "./fileConflicts.js";

const REPO_IDENTITY_DEADLINE_MS = 3000;
const REPO_IDENTITY_RETRY_MS = 60_000;

export interface RepoIdentityLookup {
  ids: RepositoryIdentities;
  /** Each folder that matters has an answer, or the wait for it is over. */
  ready: boolean;
}

type Resolver = TavrinBridge["repoIdentities"];

interface RepoIdentityCache {
  /** Requests the folders that are still missing. */
  ensure(
    board: string,
    packets: readonly PacketRecord[],
    resolver: Resolver,
    roots: readonly string[],
  ): void;
  lookup(board: string, packets: readonly PacketRecord[]): RepoIdentityLookup;
  version(): number;
  subscribe(listener: () => void): () => void;
}

interface Entry {
  /** Null until an answer names a repository. */
  id: string | null;
  /** When the first answer came or the wait for it ended. Undefined before that. */
  at: number | undefined;
  isAwaited: boolean;
  /** The number of the newest request for this folder. Answers to earlier ones are ignored. */
  request: number;
}

export function createRepoIdentityCache(): RepoIdentityCache {
  const entries = new Map<string, Entry>();
  const listeners = new Set<() => void>();
  let requests = 0;
  let version = 0;
  const keyOf = (board: string, workspace: string) => `${board}\n${workspace}`;

  function changed(): void {
    version += 1;
    for (const listener of [...listeners]) listener();
  }

  function isWanted(entry: Entry | undefined): boolean {
    if (!entry) return true;
    if (entry.isAwaited || entry.id !== null) return false;
    return Date.now() - (entry.at ?? 0) > REPO_IDENTITY_RETRY_MS;
  }

  return {
    ensure(board, packets, resolver, roots) {
      const wanted = workspacesNeedingIdentity(packets).filter(({ key }) =>
        isWanted(entries.get(keyOf(board, key))),
      );
      if (wanted.length === 0) return;
      requests += 1;
      const request = requests;
      const asked = wanted.map(({ key, raw }) => {
        const held = entries.get(keyOf(board, key));
        const entry: Entry = { id: null, at: held?.at, isAwaited: true, request };
        entries.set(keyOf(board, key), entry);
        return { raw, entry, isNewest: () => entries.get(keyOf(board, key)) === entry };
      });
      const settle = (answer: RepoIdentities | null) => {
        for (const { raw, entry, isNewest } of asked) {
          if (!isNewest()) continue;
          const id = answer?.ok ? answer.ids[raw] : null;
          Object.assign(entry, { id: id || null, at: Date.now(), isAwaited: false });
        }
        changed();
      };
      const workspaces = wanted.map(({ raw }) => raw);
      resolver({ boardFolderPath: board, workspaces, roots: [...roots] }).then(settle, () =>
        settle(null),
      );
      setTimeout(() => {
        const late = asked.filter(({ entry, isNewest }) => isNewest() && entry.isAwaited);
        for (const { entry } of late) {
          entry.isAwaited = false;
          entry.at ??= Date.now();
        }
        if (late.length > 0) changed();
      }, REPO_IDENTITY_DEADLINE_MS);
    },
    lookup(board, packets) {
      const ids = new Map<string, string | null>();
      let ready = true;
      for (const { key } of workspacesNeedingIdentity(packets)) {
        const entry = entries.get(keyOf(board, key));
        if (entry?.at === undefined) ready = false;
        else ids.set(key, entry.id);
      }
      return { ids, ready };
    },
    version: () => version,
    subscribe(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}

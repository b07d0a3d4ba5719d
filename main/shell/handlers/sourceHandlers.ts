/*
 * Builds the request table for inspecting, scanning and picking sources, for asking about
 * repositories and for proposing or writing a verify configuration. Payloads without a schema are
 * read member by member, with a fallback for values that aren't text. The other handlers use the
 * typed input directly. Picking a source also records it on the shared shell object, where later
 * steps find it.
 */
import path from "node:path";
import { membersOf } from "../../../common/lib/json.js";
import { boardInRepository } from "../../agents/boardWorkdir.js";
import { repositoryExists } from "../../repository/repositoryExists.js";
import { inspectRepository } from "../../repository/repositoryInspect.js";
import { inspectSource } from "../../sources/sourceInspector.js";
import { scanSource } from "../../sources/sourceScanner.js";
import {
  proposeVerifyConfig,
  writeProposedVerifyConfig,
} from "../../verify/proposal/verifyConfigProposal.js";
import type { Shell } from "../shell.js";
import { makeRepositoryFromApp, pickSource } from "../sourcePicker.js";
import type { RequestHandlers } from "./requestHandlers.js";

/** Requests about the operator's sources and repositories. */
export function sourceHandlers(
  shell: Pick<
    Shell,
    "desktop" | "windowState" | "lastAttachedSourceTarget" | "lastConnectedBoardFolder"
  >,
) {
  return {
    async "board:inspectSource"(_request, payload) {
      const { kind, target } = membersOf(payload);
      // A kind that isn't text counts as "none", the one kind that may come without a target.
      const asked = textOr(kind, "none");
      if (asked !== "none" && textOr(target, "").trim() === "") {
        throw new Error("inspectSource: target must be a non-empty string");
      }
      return await inspectSource(asked, textOr(target, ""));
    },
    "board:scanSource"(_request, payload) {
      // Nothing is refused here: a missing target goes to the scanner as an empty string, unlike
      // in board:inspectSource.
      const { kind, target } = membersOf(payload);
      return scanSource({ kind: textOr(kind, "none"), target: textOr(target, "") });
    },
    async "board:pickSourceTarget"(_request, payload) {
      // The null of a cancelled pick is returned to the page but not stored, so an earlier choice
      // survives.
      const picked = await pickSource(shell, textOr(membersOf(payload).kind, "folder"));
      // Connecting the coding tools takes its repository from here and never from a request.
      if (picked !== null) shell.lastAttachedSourceTarget = picked;
      return picked;
    },

    "board:inspectRepository": (_request, input) => inspectRepository(input.path),
    "board:boardInRepository": (_request, input) =>
      boardInRepository(input.path, input.boardFolderPath),
    "board:repositoryExists": async (_request, input) => ({
      exists: await repositoryExists(input.path),
    }),
    "board:makeRepository": (_request, input) => makeRepositoryFromApp(shell, input.path),

    async "board:generateVerifyConfig"(_request, payload) {
      const proposal = await proposeVerifyConfig(absolutePath("generateVerifyConfig", payload));
      // The names are taken from the proposed checks, so both lists agree. A Go module, for
      // example, gives "go vet" and "go test".
      return { ...proposal, detectedScripts: proposal.config.checks.map(({ name }) => name) };
    },
    "board:writeVerifyConfig"(_request, payload) {
      const folder = absolutePath("writeVerifyConfig", payload);
      // Overwriting needs the boolean true. The text "true" or the number 1 counts as no.
      return writeProposedVerifyConfig(folder, membersOf(payload).overwrite === true);
    },
  } satisfies RequestHandlers;
}

/**
 * Replaces just values that aren't strings. An empty string is a string and is kept, so callers
 * that need content must test for it.
 */
function textOr(value: unknown, otherwise: string): string {
  return typeof value === "string" ? value : otherwise;
}

/**
 * A missing or non-text path becomes "", which isn't absolute, so one error covers absent,
 * mistyped and relative paths. The operation name at its start tells the page which request
 * failed.
 */
function absolutePath(operation: string, payload: unknown): string {
  const folder = textOr(membersOf(payload).workspacePath, "");
  if (!path.isAbsolute(folder)) {
    throw new Error(`${operation}: workspacePath must be an absolute path`);
  }
  return folder;
}

/*
 * Appends a section with one evidence reference to a packet and returns the hash of the new text.
 * A caller that adds several references in a row sends that hash as `expectedHash` of the next
 * request. The request and its paths are checked before the change begins, and the packet's own
 * text is checked during it.
 */
import path from "node:path";
import type { EvidenceRefResult } from "../../../common/board/packetEvents.js";
import { cleanEvidenceRef, requireString } from "../../../common/lib/signalText.js";
import { appendToPacket, changePacketFile } from "../packets/packetFile.js";
import {
  assertBoardPaths,
  assertExpectedHash,
  assertPacketTaskId,
  packetTargetOf,
  requestObject,
  withPacketFile,
} from "../packets/packetRequest.js";
import { lineOf } from "./packetAct.js";

const APPEND = "appendEvidenceRef";

/**
 * Adds a reference to outside evidence to a packet. It is part of the packet's text and gets no
 * entry on the record.
 */
export async function appendEvidenceRef(input: unknown): Promise<EvidenceRefResult> {
  const request = requestObject(APPEND, input);
  const target = packetTargetOf(request);
  const reference = cleanEvidenceRef(requireString(request.evidenceRef, "evidenceRef"));
  // Needed besides `requireString`: a text such as `]).` passes there and is empty only after
  // cleaning.
  if (reference === "") throw new Error("evidenceRef must be a non-empty string");
  assertBoardPaths(APPEND, target);
  const { boardFolderPath, filePath, taskId } = await withPacketFile(APPEND, target);

  const note = lineOf(request.note);
  const section = [
    "## Evidence References",
    "",
    `- ${reference}`,
    `  - task: ${taskId}`,
    `  - added_at: ${new Date().toISOString()}`,
    ...(note ? [`  - note: ${note}`] : []),
  ].join("\n");
  const { hash } = await changePacketFile(boardFolderPath, filePath, (text) => {
    // Both checks look at the text that the section is then added to, not at an earlier read, so a
    // packet that changed in between is refused.
    assertPacketTaskId(filePath, taskId, text);
    assertExpectedHash(text, request.expectedHash);
    return appendToPacket(text, section);
  });
  return { filePath, filename: path.basename(filePath), hash };
}

import {
  Braces,
  Code,
  FileText,
  Flag,
  type LucideIcon,
  MonitorPlay,
  Pencil,
  Scale,
  Shapes,
} from "lucide-react";
import { isJsonObject } from "../../common/json.js";
import { agentDisplayName } from "../agents/agentNames.js";
import type { Tone } from "../components/ui/tone.js";
import type { Artifact, ArtifactKind, Severity } from "./artifact.js";
import type { ChatMessage } from "./projectRecord.js";

/** How artifacts look wherever they are listed or opened. */

export const ARTIFACT_KINDS: Readonly<
  Record<ArtifactKind, { label: string; icon: LucideIcon; tone: Tone }>
> = {
  prose: { label: "Note", icon: Pencil, tone: "neutral" },
  code: { label: "Code", icon: Code, tone: "hud" },
  report: { label: "Report", icon: Flag, tone: "pending" },
  rendering: { label: "Preview", icon: MonitorPlay, tone: "hud" },
  design: { label: "Design", icon: Shapes, tone: "hud" },
  document: { label: "Document", icon: FileText, tone: "neutral" },
  data: { label: "Data", icon: Braces, tone: "hud" },
  decision: { label: "Decision", icon: Scale, tone: "pending" },
};

/** What a message of the thread carries. Undefined: nothing, or nothing that can be shown. */
export function artifactOf({ artifact }: Pick<ChatMessage, "artifact">): Artifact | undefined {
  return isArtifact(artifact) ? artifact : undefined;
}

function isArtifact(value: unknown): value is Artifact {
  return (
    isJsonObject(value) &&
    typeof value.id === "string" &&
    typeof value.author === "string" &&
    typeof value.kind === "string" &&
    Object.hasOwn(ARTIFACT_KINDS, value.kind) &&
    isJsonObject(value.payload)
  );
}

/** All of a thread, in its order. */
export function artifactsOf(chat: readonly ChatMessage[]): Artifact[] {
  return chat.flatMap((message) => artifactOf(message) ?? []);
}

export const SEVERITY_TONES: Readonly<Record<Severity, Tone>> = {
  P0: "tampered",
  P1: "pending",
  P2: "hud",
  P3: "neutral",
};

export function artifactAuthorLabel(author: string): string {
  return author === "corvane" ? "Ostrand" : agentDisplayName(author);
}

export const EXTERNAL_IMAGE_TEXT = "External image not shown — open it in the browser.";

export type ImageSource = { kind: "inline"; src: string } | { kind: "external"; href: string };

/** Only what came with the artifact itself is shown: an address would tell somebody that it was. */
export function imageSource(address: string): ImageSource {
  const trimmed = address.trim();
  return /^(?:data|blob):/i.test(trimmed)
    ? { kind: "inline", src: trimmed }
    : { kind: "external", href: trimmed };
}

import type { DraftForm } from "../lib/drafts.js";
import type { NewDispute } from "./authorityClient.js";

/** The contents of the form. */
interface DisputeDraft {
  taskId: string;
  tags: string;
  question: string;
  candidates: readonly CandidateDraft[];
}

export interface CandidateDraft {
  /** Identifies the entry while the form is on screen. */
  key: number;
  agent: string;
  position: string;
  reasoning: string;
}

export function emptyCandidate(key: number, agent = ""): CandidateDraft {
  return { key, agent, position: "", reasoning: "" };
}

/** Drafts are stored per board. */
export const newDisputeDraft: DraftForm<DisputeDraft> = {
  name: "dispute",
  empty: {
    taskId: "",
    tags: "",
    question: "",
    candidates: [emptyCandidate(1, "claude"), emptyCandidate(2, "codex")],
  },
};

export function disputeOf({ taskId, tags, question, candidates }: DisputeDraft): NewDispute {
  return {
    taskId: taskId.trim().toUpperCase(),
    question: question.trim(),
    tags: tags
      .split(/[,;]/)
      .map((tag) => tag.trim().toLowerCase())
      .filter((tag) => tag !== ""),
    candidates: candidates
      .map(({ agent, position, reasoning }) => ({
        agent: agent.trim() || "agent",
        position: position.trim(),
        ...(reasoning.trim() && { reasoning: reasoning.trim() }),
      }))
      .filter(({ position }) => position !== ""),
  };
}

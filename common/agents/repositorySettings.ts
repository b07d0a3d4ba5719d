/** What a repository would have Claude Code do, for the operator to judge. */
export interface RepositorySettings {
  repository: string;
  /** Programs and servers, each with its command or address. */
  starts: string[];
  /** All other settings. */
  sets: string[];
  /** The commands of the repository's checks, which Claude Code may run without asking. */
  checks: string[];
  /** Identifies the settings that were shown. An answer to any others doesn't count. */
  fingerprint: string;
  answer: SettingsAnswer;
}

/** What the operator has said of these settings. `byHand` if he told Claude Code that he trusts them. */
export type SettingsAnswer = "trusted" | "byHand" | "declined" | "none";

/** Where an agent will run: in its copy, or in a new one if that is gone. */
export interface SettingsPlace {
  copy?: string | undefined;
  /** The repository of which a new copy is made. */
  repository?: string | undefined;
}

export interface RepositorySettingsRequest extends SettingsPlace {
  boardFolderPath: string;
  agentId: string;
}

export interface RepositorySettingsAnswer extends RepositorySettingsRequest {
  fingerprint: string;
  isTrusted: boolean;
}

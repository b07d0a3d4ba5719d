import type { DispatchMode } from "../../common/board/dispatch.js";
import type { SourceKind } from "../../common/verify/sourceScan.js";
import { truncateWithEllipsis } from "../lib/shortTexts.js";
import type { ProjectRecord, ProjectSource, Workflow } from "./projectRecord.js";

/** What a project is about, and where its agents work. */

type Project = Pick<ProjectRecord, "workflow" | "source">;

const SOURCE_REQUIRED_WORKFLOWS: ReadonlySet<Workflow> = new Set<Workflow>([
  "maintain",
  "troubleshoot",
  "audit",
  "vendor-audit",
  "sweep",
  "evidence",
  "import",
  "automation",
  "import-n8n",
  "import-make",
  "import-zapier",
]);

export function needsSource({ workflow }: Pick<Project, "workflow">): boolean {
  return SOURCE_REQUIRED_WORKFLOWS.has(workflow);
}

export function hasAttachedSource({ source }: Pick<Project, "source">): boolean {
  return source !== undefined && source.kind !== "none" && source.target.trim() !== "";
}

export function sourceRequiredMessage({ workflow }: Pick<Project, "workflow">): string {
  return `This ${workflow} task needs a repo, folder, URL, export, automation, or docs source before Ostrand opens local agents. Attach the real target so agents do not audit the Ostrand board folder by mistake.`;
}

const DISPATCH_MODES: Readonly<Partial<Record<Workflow, DispatchMode>>> = {
  audit: "review",
  "vendor-audit": "review",
  sweep: "review",
  maintain: "continue",
};

export function dispatchModeFor(workflow: Workflow): DispatchMode {
  return DISPATCH_MODES[workflow] ?? "execute";
}

/** The repository that the agents get a copy of. */
export function sandboxRepoPathFor(
  { source }: Pick<Project, "source">,
  defaultRepoPath: string | null | undefined,
): string | undefined {
  const isRepository = source?.kind === "repo" && isAbsoluteLocalPath(source.target);
  return isRepository ? source.target : defaultRepoPath || undefined;
}

const MAYBE_FOLDERS: ReadonlySet<SourceKind> = new Set<SourceKind>([
  "folder",
  "app-export",
  "docs",
]);

/**
 * Whether the operator attached only texts. The target is then their label, and no place: nothing can
 * be opened there, and no program can be started.
 */
export function isOnlyText({ kind, target, context }: ProjectSource): boolean {
  const isPlace = isAbsoluteLocalPath(target) || /^https?:/i.test(target);
  return context !== undefined && MAYBE_FOLDERS.has(kind) && !isPlace;
}

/**
 * The folder where the agents work if there is no repository. For some sources, the target is a web
 * address or a label, where no program can be started.
 */
export function workFolderFor({ source }: Pick<Project, "source">): string | undefined {
  if (!source?.target) return undefined;
  if (source.kind === "repo") return source.target;
  const isFolder = MAYBE_FOLDERS.has(source.kind) && isAbsoluteLocalPath(source.target);
  return isFolder ? source.target : undefined;
}

export function isAbsoluteLocalPath(path: string): boolean {
  return /^(?:[a-z]:[\\/]|\/)/i.test(path.trim());
}

/** Normalizes a source before it is stored. Undefined if it has no target. */
export function normalizeProjectSource(
  source: ProjectSource | null | undefined,
): ProjectSource | undefined {
  if (!source || source.kind === "none") return undefined;
  const { notes, context, ...rest } = source;
  const target = source.target?.trim();
  if (!target) return undefined;
  return {
    ...rest,
    target,
    ...(notes?.trim() && { notes: notes.trim() }),
    ...(context?.trim() && { context: context.trim() }),
  };
}

export const sourceKindLabels: Readonly<Record<SourceKind, string>> = {
  repo: "Repo",
  folder: "Folder",
  url: "URL",
  "app-export": "App export",
  automation: "Automation",
  docs: "Docs",
  none: "No source",
};

const SOURCE_DETAIL_CHARS = 200;

export function sourceChangeDetail(source: ProjectSource | undefined): string {
  return source
    ? `${source.kind} ${truncateWithEllipsis(source.target, SOURCE_DETAIL_CHARS)}`
    : "cleared";
}

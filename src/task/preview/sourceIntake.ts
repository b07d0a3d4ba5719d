/*
 * Turns a project's source and workflow into the texts shown before agents are sent to work: a
 * card on how the source will be read, a list of next steps, and a warning when the source is this
 * product's own code in another version. The functions are pure and share no state, so they can be
 * called in any order. Inspection results are optional, and a missing one is worded like a check
 * that hasn't succeeded.
 */
import type { SourceInspection, SourceScanResult } from "../../../common/verify/sourceScan.js";
import type { ProjectRecord, Workflow } from "../../project/projectRecord.js";

type SourcedProject = Pick<ProjectRecord, "source" | "workflow">;

interface SourceAdapterCard {
  id: string;
  title: string;
  body: string;
}

/** Describes how agents will read the source. */
export function sourceAdapterCard(
  { source, workflow }: SourcedProject,
  inspection?: Pick<SourceInspection, "signals">,
): SourceAdapterCard {
  // A project without a source gives undefined here and lands in the default branch, together with
  // the kind "none".
  switch (source?.kind) {
    case "repo":
      return {
        id: "repo-scanner",
        title: "Repo scanner",
        body: inspection?.signals.includes("git repo")
          ? "Ostrand can map branches, package files, tests, and recent repo state before prompting the agents."
          : "Treat this as a codebase target, then confirm whether it is a Git repo before dispatch.",
      };
    case "url":
      return urlCard(workflow);
    case "app-export":
    case "automation":
    case "docs":
    case "folder":
      return ADAPTER_CARDS[source.kind];
    default:
      return {
        id: "source-intake",
        title: "Source intake",
        body: "Attach a repo, folder, URL, app export, automation flow, or docs bundle before dispatching the agents.",
      };
  }
}

/**
 * The workflow changes id and title but not the advice: "vendor-audit" gives the vendor surface
 * reader, any other workflow the plain URL reader.
 */
function urlCard(workflow: Workflow): SourceAdapterCard {
  const body =
    "Use the URL as the live surface. The agents should capture claims, observable behavior, screenshots, and any needed account-access limits.";
  return workflow === "vendor-audit"
    ? { id: "vendor-surface-reader", title: "Vendor surface reader", body }
    : { id: "url-reader", title: "URL reader", body };
}

/**
 * The keys must match the kinds that `sourceAdapterCard` looks up here. A kind added to that group
 * of cases without a card fails the type check.
 */
const ADAPTER_CARDS = {
  "app-export": {
    id: "app-import-hardening",
    title: "App import hardening",
    body: "Use this for Lovable, Bolt, Blink, Replit, or raw export folders. The agents should identify framework, auth, storage, tests, and deploy path.",
  },
  automation: {
    id: "automation-mapper",
    title: "Automation mapper",
    body: "Use this for n8n, Make, Zapier, webhook, or scheduled flow imports. The agents should map triggers, credentials, side effects, and failure paths.",
  },
  docs: {
    id: "docs-reader",
    title: "Docs and evidence reader",
    body: "Use the docs as the source of truth. The agents should extract requirements, decisions, risks, and proof obligations before acting.",
  },
  folder: {
    id: "folder-scanner",
    title: "Folder scanner",
    body: "Use this for non-repo working directories, design files, exports, client packages, or mixed evidence folders.",
  },
} as const;

export function sourceIntakeSteps(
  { source, workflow }: SourcedProject,
  inspection?: Pick<SourceInspection, "ok">,
): string[] {
  if (!source || source.kind === "none") {
    return [
      "Add a mission source to this project.",
      "Inspect the target and classify the adapter.",
      "Dispatch the agents with source-bound context.",
      "Record responses and evidence in the project history.",
    ];
  }
  // The workflow goes into the third step as its raw id, for example "Dispatch vendor-audit with
  // source-bound instructions."
  return [
    inspection?.ok
      ? "Source inspected and ready for agent context."
      : "Inspect source path or URL before sending agent work.",
    "Build a compact context map from source signals.",
    `Dispatch ${workflow} with source-bound instructions.`,
    "Seal the agent output, evidence, and any owner decisions into the proof record.",
  ];
}

const DESKTOP_PACKAGE = "@quellan/tavrin-desktop";
const OLDER_PACKAGE = "@quellan/corvane";

/** Warns if the source is Ostrand's own code in another version than the running one. */
export function sourceVersionWarning(
  { packageName, packageVersion }: Pick<SourceScanResult, "packageName" | "packageVersion">,
  appVersion: string,
): { title: string; body: string } | undefined {
  // Comes before the version check because the older package is reported whatever its version is,
  // even when none was found. The filter then drops the missing version, so the text names the
  // package alone.
  if (packageName === OLDER_PACKAGE) {
    const selected = [packageName, packageVersion].filter(Boolean).join(" ");
    return {
      title: "This looks like an old Ostrand checkout",
      body: `The selected source is ${selected}. The installed app is built from ${DESKTOP_PACKAGE} ${appVersion}, so an audit here may review stale code.`,
    };
  }
  // Versions are compared as plain text, without order: with the app at 1.4.0, a source at 1.3.0
  // and one at 1.5.0 both warn. A source without a version can't be compared and stays silent.
  if (packageName !== DESKTOP_PACKAGE || !packageVersion || packageVersion === appVersion) {
    return undefined;
  }
  return {
    title: "Source version differs from this install",
    body: `The selected source is ${DESKTOP_PACKAGE} ${packageVersion}, but this running app is ${appVersion}. Rebuild or select the source folder that produced this installer before asking agents for release evidence.`,
  };
}

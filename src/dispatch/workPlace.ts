import type { TavrinBridge } from "../../common/bridge.js";
import { answerWithin } from "../lib/answerWithin.js";
import type { ProjectRecord } from "../project/projectRecord.js";
import { sandboxRepoPathFor, workFolderFor } from "../project/projectSource.js";

/** Where launched agents work: in copies of a repository, or otherwise directly in a folder. */
export type WorkPlace =
  { sandboxRepoPath: string } | { workFolder: string } | Record<string, never>;

const INSPECTED_WITHIN_MS = 10_000;

/** The default repository is used only if the project has no folder of its own. */
export async function workPlaceOf(
  project: Pick<ProjectRecord, "source"> = {},
  defaultRepoPath: string | null,
  { inspectRepository }: Pick<TavrinBridge, "inspectRepository">,
): Promise<WorkPlace> {
  const workFolder = workFolderFor(project);
  if (workFolder && project.source?.kind !== "repo") {
    const found = await answerWithin(INSPECTED_WITHIN_MS, inspectRepository({ path: workFolder }));
    return found?.state === "ok" ? { sandboxRepoPath: workFolder } : { workFolder };
  }
  const sandboxRepoPath = sandboxRepoPathFor(project, defaultRepoPath);
  if (sandboxRepoPath) return { sandboxRepoPath };
  return workFolder ? { workFolder } : {};
}

import type { TavrinBridge } from "../../../common/bridge.js";
import { answerWithin } from "../../lib/answerWithin.js";
import type { ProjectRecord } from "../project/projectRecord.js";
import { sandboxRepoPathFor, workFolderFor } from "../project/projectSource.js";

/** Where the agents of a launch work: in copies of a repository, or else in a folder itself. */
export type WorkPlace =
  { sandboxRepoPath: string } | { workFolder: string } | Record<string, never>;

const INSPECTED_WITHIN_MS = 10_000;

/** The default repository is for projects that name no folder of their own. */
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

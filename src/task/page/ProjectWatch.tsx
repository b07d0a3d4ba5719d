import { useMidFlightDrift } from "../../drift/useMidFlightDrift.js";
import { useSeededDecisions } from "../decisions/useSeededDecisions.js";
import type { ProjectRecord } from "../projectRecord.js";

/** What goes on while a project is open. It shows nothing, so that no push draws the page anew. */
export function ProjectWatch({ project }: { project: ProjectRecord }) {
  useSeededDecisions(project);
  useMidFlightDrift(project);
  return null;
}

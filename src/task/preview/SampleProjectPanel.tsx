/*
 * Shows a headline, a subtitle and a list of steps. The headline of a sample project comes from a
 * fixed table, that of a real one from `missionStatus`. The steps are the project's stored
 * dashboard entries, which `shownItems` first brings into line with the source as it is now.
 */
import { Banner } from "../../components/ui/Banner.js";
import { Mark } from "../../components/ui/Mark.js";
import { useProjectSource } from "../../dispatch/useTaskRepository.js";
import { ROADMAP_WANTED_ITEM, SOURCE_WANTED_ITEM } from "../../project/newProject.js";
import type { DashboardItem, ProjectRecord } from "../../project/projectRecord.js";
import { hasAttachedSource } from "../../project/projectSource.js";
import { taskPanelCopy } from "../../project/taskPanelCopy.js";
import { missionStatus } from "../state/missionStatus.js";
import { useMissionFacts } from "../state/useMissionFacts.js";
import "./preview.css";

/**
 * Keyed by the project's state. A state that isn't listed gives undefined, which leaves the
 * heading empty.
 */
const SAMPLE_HEADLINES: Readonly<Record<string, string>> = {
  gathering: "Ostrand is gathering scope",
  working: "Ostrand is working on your request",
  ready: "Ready for your review",
  published: "Shipped + sealed",
  monitoring: "Monitoring in flight",
};

/** Shows the state of a project in a few lines. */
export function SampleProjectPanel({ project }: { project: ProjectRecord }) {
  const { isDogfood: isSample, state, subtitle } = project;
  // Worked out for sample projects too, though not shown there, because hooks must run on every
  // render.
  const { headline } = missionStatus(useMissionFacts(project));
  const worksSomewhere = useProjectSource(project) !== undefined;
  return (
    <div className="preview-pane">
      {isSample && <Banner>Sample project — illustrative steps, not a live task.</Banner>}
      <section className="stack">
        <h2>{isSample ? SAMPLE_HEADLINES[state] : headline}</h2>
        <p className="hint">{subtitle}</p>
      </section>
      <ul className="progress-steps">
        {shownItems(project, worksSomewhere).map(({ label, done, active }) => (
          <li key={label} className={done || active ? undefined : "muted"}>
            <Mark state={done ? "done" : active ? "working" : "waiting"} />
            {label}
          </li>
        ))}
      </ul>
    </div>
  );
}

/**
 * Stored entries are found by their label, so they aren't changed. This corrects only what is
 * shown.
 */
function shownItems(project: ProjectRecord, worksSomewhere: boolean): DashboardItem[] {
  // Decides how a stored "source wanted" entry appears. With an attached source it shows as done,
  // under the attached label. With neither a source nor a repository to work in it shows as
  // active. With only a repository it is left out.
  const hasSource = hasAttachedSource(project);
  // Its agents have a repository already.
  const isSourceNeeded = hasSource || !worksSomewhere;
  // The roadmap entry is never shown. Entries about the source are replaced by new objects, so the
  // stored ones stay as they are, and the rest pass through untouched.
  return project.dashboard
    .filter(({ label }) => label !== ROADMAP_WANTED_ITEM)
    .filter(({ label }) => label !== SOURCE_WANTED_ITEM || isSourceNeeded)
    .map((item) =>
      item.label === SOURCE_WANTED_ITEM || item.label === taskPanelCopy.sourceAttached
        ? {
            done: hasSource,
            active: !hasSource,
            label: hasSource ? taskPanelCopy.sourceAttached : SOURCE_WANTED_ITEM,
          }
        : item,
    );
}

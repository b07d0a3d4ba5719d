/*
 * Shows the projects in the store as rows that lead to their pages, and nothing at all while there
 * are none.
 */
import { Row, Rows } from "../components/ui/Rows.js";
import { useGoTo } from "../lib/goTo.js";
import { timeAgo } from "../lib/times.js";
import { useNow } from "../lib/useNow.js";
import { useProjects } from "../project/projectsStore.js";
import { composerWorkflows } from "./composer.js";

/** All tasks that the browser holds, newest first. */
export function SavedTasks({ isSaved }: { isSaved: boolean }) {
  const goTo = useGoTo();
  const now = useNow();
  const projects = useProjects(({ byId }) => byId);
  // Object keys that don't look like integers keep the order in which they were added, so
  // reversing puts the latest first.
  const tasks = Object.values(projects).reverse();
  if (tasks.length === 0) return null;
  return (
    <section className="saved-tasks">
      <h2>{isSaved ? "Saved tasks" : "Tasks"}</h2>
      <Rows>
        {tasks.map(({ id, title, workflow, chat }) => {
          const name = composerWorkflows.find((choice) => choice.id === workflow)?.label;
          // The time is that of the first chat entry. If it or the workflow's label is missing,
          // the filter below drops it together with the separator.
          const written = chat[0]?.at && timeAgo(chat[0].at, now);
          return (
            <Row
              key={id}
              title={title}
              detail={[name, written].filter(Boolean).join(" · ")}
              onClick={() => goTo(`/project/${id}`)}
            />
          );
        })}
      </Rows>
    </section>
  );
}

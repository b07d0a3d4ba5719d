/*
 * Shows an alarm while the projects store reports changes that weren't kept, and nothing
 * otherwise.
 */
import { useWebSession } from "../../account/webSession.js";
import { Banner } from "../../components/ui/Banner.js";
import { NOTHING_KEPT_TEXT } from "../../lib/storedValues.js";
import { useProjects } from "../../project/projectsStore.js";

/** Says why the browser didn't store the latest changes, and what helps. */
export function UnsavedWork() {
  const unsaved = useProjects((projects) => projects.unsaved);
  const { isSignedIn } = useWebSession();
  if (!unsaved) return null;
  // Any reason other than "refused" is treated as full storage. The advice names the entry of the
  // account menu that fits: "Sign out" when signed in, "Remove this work" when not.
  return (
    <Banner tone="alarm" title="The latest changes aren’t saved." role="alert">
      <p>
        {unsaved === "refused"
          ? NOTHING_KEPT_TEXT
          : `The storage of this page is full. “Clear source” in a task’s panel makes room; “${isSignedIn ? "Sign out" : "Remove this work"}” in the account menu removes all tasks. Until there is room, what you write stays on the screen only.`}
      </p>
    </Banner>
  );
}

/*
 * Reads the store of storage problems and shows up to two banners, one for values that aren't
 * saved yet and one for files that couldn't be read. The first goes away when nothing unsaved is
 * left in the store, the second when it is dismissed.
 */
import { useState } from "react";
import { useStore } from "zustand";
import { PROJECTS_KEY } from "../../../common/shell/pageValues.js";
import { storageProblems } from "../../lib/storedValues.js";
import { useProjects } from "../../project/projectsStore.js";
import { Banner } from "../ui/Banner.js";
import { Button } from "../ui/Button.js";
import { Measured } from "../ui/Measured.js";
import "./storageAlerts.css";

/** Warns above every page about data that couldn't be saved or read. */
export function StorageAlerts() {
  const { unsaved, unreadable } = useStore(storageProblems);
  // The number of unreadable entries already dismissed. It relies on new ones being added at the
  // end: after dismissing 2, a third one gives `slice(2)`, which shows only the third.
  const [seen, setSeen] = useState(0);
  const lost = unreadable.slice(seen);
  if (unsaved.size + lost.length === 0) return null;
  return (
    <div className="storage-alerts">
      {unsaved.size > 0 && <UnsavedAlert unsaved={unsaved} />}
      {lost.length > 0 && (
        <Banner
          tone="alarm"
          role="alert"
          title="Ostrand couldn’t read everything it keeps."
          action={
            <Button small onClick={() => setSeen(unreadable.length)}>
              Dismiss
            </Button>
          }
        >
          {lost.map(({ holds, path }) => (
            <p key={path}>
              {holds === "settings"
                ? "Your settings begin anew."
                : "The working notes of one task are missing."}{" "}
              The damaged file is kept as <Measured>{path}</Measured>
            </p>
          ))}
        </Banner>
      )}
    </div>
  );
}

function UnsavedAlert({ unsaved }: { unsaved: ReadonlyMap<string, string> }) {
  const projects = useProjects(({ byId }) => byId);
  // Several values can be unsaved, but only the first reason is shown. The title names all of
  // them.
  const [reason = ""] = unsaved.values();
  const names = [...unsaved.keys()].map((key) => {
    // Skips the prefix and one separating character to get the project's id. Other keys, and
    // projects that aren't found, are called "your settings", and the `Set` below names those only
    // once.
    const project = projects[key.slice(PROJECTS_KEY.length + 1)];
    return key.startsWith(PROJECTS_KEY) && project ? `“${project.title}”` : "your settings";
  });
  return (
    <Banner tone="alarm" role="alert" title={`Not saved yet: ${[...new Set(names)].join(", ")}`}>
      <p>
        {reason.charAt(0).toUpperCase() + reason.slice(1)}. Ostrand tries again every few seconds.
        Until that succeeds, quitting loses it.
      </p>
    </Banner>
  );
}

/*
 * Shows a notice with a spinner while the record is read, and names the folder if its path is
 * known. The status role lets screen readers announce it without a change of focus.
 */
import { Measured } from "../components/ui/Measured.js";
import { Spinner } from "../components/ui/Spinner.js";
import "./firstRun.css";

/** Shown while the last open board is being read again. */
export function RestoringRecordSplash({ folderPath }: { folderPath: string | null }) {
  return (
    <div className="first-run" role="status">
      <section>
        <h1>Restoring your record…</h1>
        <p>
          Reading the tasks, returns and evidence chain kept on this machine. Nothing is uploaded.
        </p>
        <p className="line muted">
          <Spinner />
          {folderPath && (
            <span>
              Record kept at <Measured>{folderPath}</Measured>
            </span>
          )}
        </p>
      </section>
    </div>
  );
}

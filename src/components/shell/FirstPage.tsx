import { version } from "../../../package.json";
import "./firstPage.css";

/** What the window shows until boards have their screens. */
export function FirstPage() {
  return (
    <main className="first-page" data-testid="simpler-left-nav">
      <div data-testid="ledger-surface">
        <h1>Ostrand</h1>
        <p>No board can be opened yet.</p>
        <p className="version">Version {version}</p>
      </div>
    </main>
  );
}

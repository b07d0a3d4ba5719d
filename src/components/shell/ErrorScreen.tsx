/*
 * Shows that the page failed, with the message of the error and a button that reloads the app at
 * its start page. If the window has a bridge that can list runs, those still going are shown
 * below.
 */
import { useState } from "react";
import { isWebShell } from "../../lib/bridge.js";
import { Button } from "../ui/Button.js";
import { Log } from "../ui/Log.js";
import { errorScreenCopy as copy } from "./errorScreenCopy.js";
import { RunningRunsList } from "./RunningRunsList.js";
import "./errorScreen.css";

interface Props {
  error: Error;
  body?: string;
}

export function ErrorScreen({ error, body = isWebShell() ? copy.bodyWeb : copy.body }: Props) {
  // Looked up once and kept, so the list below gets the same bridge on each render and doesn't
  // start following anew.
  const [bridge] = useState(() => (window.tavrin?.listAgentRuns ? window.tavrin : undefined));
  return (
    <main className="error-screen">
      <div className="cv-err-card" role="alert">
        <p className="eyebrow">{copy.eyebrow}</p>
        <h1>{copy.title}</h1>
        <p>{body}</p>
        <Log>{error.message}</Log>
        <div className="reload">
          <Button kind="primary" onClick={reloadToFirstScreen}>
            {copy.reload}
          </Button>
          <span>{bridge ? copy.reloadNote : copy.reloadNoteWeb}</span>
        </div>
      </div>
      {bridge && <RunningRunsList bridge={bridge} />}
    </main>
  );
}

/** Returns to the start page, because the page that failed would probably fail again. */
function reloadToFirstScreen(): void {
  try {
    // Changes the address without a `hashchange` event, and without a new entry in the history.
    history.replaceState(null, "", "#/");
  } catch {
    location.hash = "#/";
  }
  // Needed in both cases, because a new hash alone doesn't load the document again.
  location.reload();
}

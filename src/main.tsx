/*
 * Starts the page: it finds the root element, opens the stored values, and then renders either the
 * app or an error screen. The rendering waits for the values because the parts started in
 * `openPage` and the app may read them.
 */
import "./styles/page.js";
import { createRoot } from "react-dom/client";
import { HashRouter } from "react-router";
import { App } from "./App.js";
import { doubtBoundaryRules } from "./boundaries/boundaryStore.js";
import { startBoundaryRuleSync } from "./boundaries/boundarySync.js";
import { ErrorBoundary } from "./components/shell/ErrorBoundary.js";
import { ErrorScreen } from "./components/shell/ErrorScreen.js";
import { errorScreenCopy } from "./components/shell/errorScreenCopy.js";
import { ToastHost } from "./components/shell/ToastHost.js";
import { startBoardNotes } from "./dispatch/boardNotes.js";
import { getTavrinBridge } from "./lib/bridge.js";
import { tellOfCutPastes } from "./lib/cutPastes.js";
import { plainErrorText } from "./lib/errorTexts.js";
import { installRuntimeDiagnostics } from "./lib/runtimeDiagnostics.js";
import { openStoredValues } from "./lib/storedValues.js";
import { initTheme } from "./lib/theme.js";
import { startCanonMirror } from "./task/canon/canonMirror.js";

const element = document.getElementById("root");
if (!element) throw new Error("The page document has no root element.");
const root = createRoot(element);

// The second argument handles only a failed opening. An error thrown by `openPage` itself doesn't
// lead to `showWhyClosed`.
openStoredValues(getTavrinBridge()).then(openPage, showWhyClosed);

function openPage({ lostSettings }: { lostSettings: boolean }): void {
  // Comes before the rule sync and the first render, so that both start with the rules already
  // marked as doubtful.
  if (lostSettings) doubtBoundaryRules();
  installRuntimeDiagnostics();
  initTheme();
  tellOfCutPastes();
  startBoardNotes();
  startCanonMirror();
  startBoundaryRuleSync();
  root.render(
    <ErrorBoundary>
      <HashRouter>
        <App />
        <ToastHost />
      </HashRouter>
    </ErrorBoundary>,
  );
}

/**
 * Without the stored values, the page would look like that of a new operator, and would save that
 * state.
 */
function showWhyClosed(problem: unknown): void {
  // The rejection can be any value, while the screen is given an `Error`.
  const error = new Error(plainErrorText(problem));
  // Replaces the whole app: there is no router or toast host around it, and none of the starts in
  // `openPage` has run.
  root.render(<ErrorScreen error={error} body={errorScreenCopy.bodyWithoutValues} />);
}

import "./styles/page.js";
import { createRoot } from "react-dom/client";
import { HashRouter } from "react-router-dom";
import { App } from "./App.js";
import { doubtBoundaryRules } from "./boundaries/boundaryStore.js";
import { startBoundaryRuleSync } from "./boundaries/boundarySync.js";
import { ErrorBoundary } from "./components/shell/ErrorBoundary.js";
import { ErrorScreen } from "./components/shell/ErrorScreen.js";
import { ToastHost } from "./components/shell/ToastHost.js";
import { getTavrinBridge } from "./lib/bridge.js";
import { installRuntimeDiagnostics } from "./lib/runtimeDiagnostics.js";
import { openStoredValues } from "./lib/storedValues.js";
import { initTheme } from "./lib/theme.js";
import { startCanonMirror } from "./task/canon/canonMirror.js";

const element = document.getElementById("root");
if (!element) throw new Error("The page document has no root element.");
const root = createRoot(element);

// Without what it kept, the page would show an operator who has nothing, and write that down.
openPage().catch((error: Error) => root.render(<ErrorScreen error={error} />));

async function openPage(): Promise<void> {
  const bridge = getTavrinBridge();
  if (bridge && (await openStoredValues(bridge)).lostSettings) doubtBoundaryRules();
  installRuntimeDiagnostics();
  initTheme();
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

import "./styles/page.js";
import { createRoot } from "react-dom/client";
import { HashRouter } from "react-router-dom";
import { App } from "./App.js";
import { startBoundaryRuleSync } from "./boundaries/boundarySync.js";
import { ErrorBoundary } from "./components/shell/ErrorBoundary.js";
import { ToastHost } from "./components/shell/ToastHost.js";
import { installRuntimeDiagnostics } from "./lib/runtimeDiagnostics.js";
import { initTheme } from "./lib/theme.js";
import { startCanonMirror } from "./task/canon/canonMirror.js";

installRuntimeDiagnostics();
initTheme();
startCanonMirror();
startBoundaryRuleSync();

const root = document.getElementById("root");
if (!root) throw new Error("The page document has no root element.");
createRoot(root).render(
  <ErrorBoundary>
    <HashRouter>
      <App />
      <ToastHost />
    </HashRouter>
  </ErrorBoundary>,
);

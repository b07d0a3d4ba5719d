/*
 * Starts the app in a browser: it runs the setup for the whole page, installs the web client as
 * the bridge and then renders the app behind its sign-in gate.
 */
import "../styles/page.js";
import { createRoot } from "react-dom/client";
import { HashRouter } from "react-router";
import { isSet } from "../../common/product.js";
import { markDrafts } from "../account/heldWork.js";
import { forgetFormerDrafts } from "../account/webSession.js";
import { ErrorBoundary } from "../components/shell/ErrorBoundary.js";
import { ToastHost } from "../components/shell/ToastHost.js";
import { setWebBridge } from "../lib/bridge.js";
import { tellOfCutPastes } from "../lib/cutPastes.js";
import { installRuntimeDiagnostics } from "../lib/runtimeDiagnostics.js";
import { initTheme } from "../lib/theme.js";
import { createWebClient } from "./client/webClient.js";
import { WebAuthGate } from "./signIn/WebAuthGate.js";
import { WebApp } from "./WebApp.js";
import { webApiBase } from "./webBuild.js";

installRuntimeDiagnostics();
initTheme();
tellOfCutPastes();
forgetFormerDrafts();
markDrafts();
// Comes before the render, because components ask the bridge module whether there is a hosted
// service.
setWebBridge(createWebClient(), isSet(webApiBase));

const root = document.getElementById("root");
if (!root) throw new Error("The page document has no root element.");
// The toast host stands outside the gate, which makes its own content inert while the login page
// is shown.
createRoot(root).render(
  <ErrorBoundary>
    <HashRouter>
      <WebAuthGate>
        <WebApp />
      </WebAuthGate>
      <ToastHost />
    </HashRouter>
  </ErrorBoundary>,
);

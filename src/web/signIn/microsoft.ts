import { errorMessageOf } from "../../../common/lib/errorMessage.js";
import { MICROSOFT_AUTHORITY, MICROSOFT_SCOPES } from "../../../common/product.js";
import { microsoftClientId } from "../webBuild.js";
import { exchangeSignIn, failed, type WebSignInResult } from "./signInRequests.js";

const POPUP_TIMEOUT_MS = 10 * 60_000;

type Library = typeof import("@azure/msal-browser");
let library: Promise<Library> | undefined;

/** Ahead of the press: after a slow download the browser would take the popup for an advertisement. */
export function loadMicrosoftSignIn(): Promise<Library> {
  library ??= import("@azure/msal-browser").catch((error) => {
    library = undefined;
    throw error;
  });
  return library;
}

/** `onAbandoned`: the popup seems to be closed. An answer that still comes counts. */
export async function signInWithMicrosoft(onAbandoned: () => void): Promise<WebSignInResult> {
  // Without an id the library would open a popup all the same.
  if (!microsoftClientId) {
    return failed("config", "Microsoft sign-in isn't set up in this build of Ostrand.");
  }
  const popup = watchPopup(onAbandoned);
  try {
    const { PublicClientApplication } = await loadMicrosoftSignIn();
    const client = new PublicClientApplication({
      auth: {
        clientId: microsoftClientId,
        authority: MICROSOFT_AUTHORITY,
        // A page of its own: the router would swallow the answer.
        redirectUri: new URL("sign-in.html", location.href).href,
      },
      cache: { cacheLocation: "memoryStorage" },
      system: { popupBridgeTimeout: POPUP_TIMEOUT_MS },
    });
    await client.initialize();
    const { accessToken, account } = await client.loginPopup({
      scopes: [...MICROSOFT_SCOPES],
      prompt: "select_account",
      // Otherwise one reload during a sign-in would keep all later ones from beginning.
      overrideInteractionInProgress: true,
    });
    if (!accessToken) return failed("config", "Microsoft did not return an access token.");
    return await exchangeSignIn(
      "Microsoft",
      "/v1/auth/m365/exchange",
      { name: "access_token", value: accessToken },
      account?.username,
    );
  } catch (error) {
    return popupFailure(error);
  } finally {
    popup.forget();
  }
}

/** By the library's code, in this order. */
const POPUP_FAILURES: readonly [code: RegExp, result: WebSignInResult][] = [
  [
    /interaction_in_progress_cancelled|timed_out|user_cancelled|popup_window/,
    failed("cancelled", "Microsoft sign-in was cancelled."),
  ],
  [
    /block_nested_popups|interaction_in_progress/,
    failed(
      "config",
      "Microsoft sign-in was still finishing a previous attempt. Please click “Continue with Microsoft” once more.",
    ),
  ],
];

function popupFailure(error: unknown): WebSignInResult {
  const code = (error as { errorCode?: unknown } | null)?.errorCode;
  const known = POPUP_FAILURES.find(([pattern]) => pattern.test(String(code)));
  return (
    known?.[1] ?? failed("config", `Microsoft sign-in could not start: ${errorMessageOf(error)}`)
  );
}

const BACK_FOR_MS = 3000;

/**
 * Providers isolate their pages, and then an open popup reads as closed. Whoever works in this page
 * for some seconds again has left the popup.
 */
function watchPopup(onAbandoned: () => void): { forget(): void } {
  const { open } = window;
  let popup: Window | null = null;
  let backSince: number | null = null;
  const openWatched: typeof open = (...request) => {
    popup = open.apply(window, request);
    window.open = open;
    return popup;
  };
  window.open = openWatched;
  const timer = setInterval(() => {
    const isBack = popup?.closed === true && document.hasFocus();
    backSince = isBack ? (backSince ?? Date.now()) : null;
    if (backSince === null || Date.now() - backSince < BACK_FOR_MS) return;
    clearInterval(timer);
    onAbandoned();
  }, 250);
  return {
    forget() {
      clearInterval(timer);
      // A later attempt may wait for its own popup by now.
      if (window.open === openWatched) window.open = open;
    },
  };
}

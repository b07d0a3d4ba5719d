import { errorMessageOf } from "../../../common/lib/errorMessage.js";
import { MICROSOFT_AUTHORITY, MICROSOFT_SCOPES } from "../../../common/product.js";
import { microsoftClientId } from "../webBuild.js";
import { exchangeSignIn, failed, type WebSignInResult } from "./signInRequests.js";

const POPUP_TIMEOUT_MS = 10 * 60_000;

type Library = typeof import("@azure/msal-browser");
let library: Promise<Library> | undefined;

/**
 * Call this before the operator presses the button: if the popup opened only after a slow download,
 * the browser would block it.
 */
export function loadMicrosoftSignIn(): Promise<Library> {
  library ??= import("@azure/msal-browser").catch((error) => {
    library = undefined;
    throw error;
  });
  return library;
}

/**
 * Calls `onAbandoned` when the popup seems to be closed. If the sign-in is completed after all, it
 * still counts.
 */
export async function signInWithMicrosoft(onAbandoned: () => void): Promise<WebSignInResult> {
  // The library would open a popup even without a client id.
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
        // A separate page, because the app's router would remove the answer from the address.
        redirectUri: new URL("sign-in.html", location.href).href,
      },
      cache: { cacheLocation: "memoryStorage" },
      system: { popupBridgeTimeout: POPUP_TIMEOUT_MS },
    });
    await client.initialize();
    const { accessToken, account } = await client.loginPopup({
      scopes: [...MICROSOFT_SCOPES],
      prompt: "select_account",
      // Otherwise, reloading the page during a sign-in would block all later ones.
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

/** The first entry that matches the library's error code is used. */
const POPUP_FAILURES: readonly [code: RegExp, result: WebSignInResult][] = [
  [
    /interaction_in_progress_cancelled|timed_out|user_cancelled|access_denied/,
    failed("cancelled", "Microsoft sign-in was cancelled."),
  ],
  [
    /popup_window|empty_window/,
    failed(
      "config",
      "Your browser blocked the sign-in window. Allow pop-ups for this page, then try again.",
    ),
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
 * Sign-in pages are isolated from this one, so `closed` is true even while the popup is open. If
 * this page has the focus for some seconds, the operator has left the popup.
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
      // A later attempt may have replaced `window.open` by now.
      if (window.open === openWatched) window.open = open;
    },
  };
}

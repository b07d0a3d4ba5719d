/*
 * Offers sign-in with Google. The provider's script is loaded on demand, draws its button into an
 * element of the page and later hands over a credential, which is exchanged for a session of the
 * hosted service. Both success and failure reach the page through the one `onResult` callback,
 * which may be called again for every press of the button.
 */
import { errorMessageOf } from "../../../common/lib/errorMessage.js";
import { membersOf, parseJson, trimmedText } from "../../../common/lib/json.js";
import { GOOGLE_SIGN_IN_SCRIPT } from "../../../common/product.js";
import { googleClientId } from "../webBuild.js";
import { exchangeSignIn, failed, type WebSignInResult } from "./signInRequests.js";

/** The part of Google's sign-in script that this page uses. The script draws the button itself. */
interface GoogleIdentity {
  initialize(options: {
    client_id: string;
    ux_mode: "popup";
    auto_select: false;
    cancel_on_tap_outside: true;
    callback: (answer: { credential?: string }) => void;
  }): void;
  renderButton(place: HTMLElement, look: Record<string, string | number>): void;
}

declare global {
  interface Window {
    google?: { accounts?: { id?: GoogleIdentity } };
  }
}

export const googleSignInConfigured = googleClientId !== "";

/**
 * Shared by all callers. A failed load is kept as null too, so it isn't tried again until the page
 * is reloaded.
 */
let identity: Promise<GoogleIdentity | null> | undefined;

/** Null when the script can't be loaded. It is requested only once. */
function loadGoogleIdentity(): Promise<GoogleIdentity | null> {
  identity ??= new Promise((resolve) => {
    // Also null if the script has run but didn't leave the expected object.
    const loaded = () => resolve(window.google?.accounts?.id ?? null);
    if (window.google?.accounts?.id) {
      loaded();
      return;
    }
    const script = document.createElement("script");
    script.src = GOOGLE_SIGN_IN_SCRIPT;
    script.async = true;
    script.defer = true;
    script.onload = loaded;
    script.onerror = () => resolve(null);
    document.head.append(script);
  });
  return identity;
}

export async function renderGoogleButton(
  place: HTMLElement,
  onResult: (result: WebSignInResult) => void,
): Promise<void> {
  if (!googleSignInConfigured) return;
  const google = await loadGoogleIdentity();
  if (!google) {
    onResult(failed("config", "Google sign-in could not load."));
    return;
  }
  // Catches what the script throws during setup. The callback runs later, outside this block.
  try {
    google.initialize({
      client_id: googleClientId,
      ux_mode: "popup",
      auto_select: false,
      cancel_on_tap_outside: true,
      callback({ credential }) {
        if (credential) void exchangeGoogleCredential(credential).then(onResult);
        else onResult(failed("config", "Google did not return a credential."));
      },
    });
    // The options can be opened repeatedly. Without this, a second button could be added beside
    // the first.
    place.replaceChildren();
    google.renderButton(place, {
      type: "standard",
      theme: "outline",
      size: "large",
      text: "continue_with",
      shape: "rectangular",
      logo_alignment: "center",
      width: 320,
    });
  } catch (error) {
    onResult(failed("config", `Google sign-in could not start: ${errorMessageOf(error)}`));
  }
}

function exchangeGoogleCredential(credential: string): Promise<WebSignInResult> {
  return exchangeSignIn(
    "Google",
    "/v1/auth/google/exchange",
    { name: "id_token", value: credential },
    addressIn(credential),
  );
}

/** The address that a credential names, in the second part of its text. Empty if there is none. */
function addressIn(credential: string): string {
  try {
    const [, claims = ""] = credential.split(".");
    // The part is in the URL variant of Base64, which `atob` doesn't accept: "a-b_" must become
    // "a+b/". Missing padding is no problem for `atob`.
    const text = atob(claims.replaceAll("-", "+").replaceAll("_", "/"));
    // `atob` returns one character per byte, so "é" arrives as two, with the codes 195 and 169.
    // Only decoding these bytes as UTF-8 makes them one letter again.
    const bytes = Uint8Array.from(text, (character) => character.charCodeAt(0));
    return trimmedText(membersOf(parseJson(new TextDecoder().decode(bytes))).email) ?? "";
  } catch {
    // The address is only a fallback for the service's answer, so an unreadable credential must
    // not stop the sign-in here.
    return "";
  }
}

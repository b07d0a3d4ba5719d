import { createStore, useStore } from "zustand";
import { clearBoundaryRules } from "../boundaries/boundaryStore.js";
import { BOARD_FOLDER_STORAGE_KEY } from "../lib/bridge.js";
import { clearDiagnosticEvents } from "../lib/diagnostics.js";
import { forgetDrafts } from "../lib/drafts.js";
import { readStored, writeStored } from "../lib/storedValues.js";
import { forgetWorkSettings } from "../lib/workSettings.js";
import { clearStoredProjects, endStoringProjects } from "../project/browserProjects.js";
import { pageAccount } from "./accountLane.js";

/** Stores who is signed in to the web workspace. On the desktop, nothing of this is stored. */

const TOKEN_KEY = "corvane.webJwt";
const EMAIL_KEY = "corvane.webEmail";
/** Earlier versions stored a second token there, which is removed. */
const REFRESH_KEY = "corvane.webRefresh";
const LOCAL_MODE_KEY = "corvane.web.localMode.v1";
/** Written and removed immediately, which tells other tabs that the browser's data was deleted. */
const CLEARED_KEY = "corvane.web.cleared";

/** Used when the browser refuses to store anything. The session then lasts as long as the page. */
const unkept = new Map<string, string | null>();

function read(key: string): string | null {
  return unkept.get(key) ?? readStored(key);
}

function write(key: string, value: string | null): void {
  if (writeStored(key, value)) unkept.delete(key);
  else unkept.set(key, value);
}

interface WebSession {
  isSignedIn: boolean;
  /** The account to which the stored work belongs, even after the sign-in has expired. */
  email: string | null;
  /** The operator works without an account. */
  isLocalMode: boolean;
}

const session = createStore<WebSession>(readSession);

export function useWebSession(): WebSession {
  return useStore(session);
}

export function readWebJwt(): string | null {
  return read(TOKEN_KEY)?.trim() || null;
}

export function hasWebSession(): boolean {
  return readWebJwt() !== null;
}

export function storedWebEmail(): string | null {
  return read(EMAIL_KEY)?.trim() || null;
}

function readSession(): WebSession {
  return {
    isSignedIn: hasWebSession(),
    email: storedWebEmail(),
    isLocalMode: read(LOCAL_MODE_KEY) === "1",
  };
}

function sessionChanged(): void {
  session.setState(readSession());
  pageAccount.accountChanged();
}

/**
 * The stored work belongs to one email address. If somebody signs in with another one, the work is
 * removed and the page reloaded.
 */
export function storeWebSession(token: string, email: string): void {
  const owner = storedWebEmail();
  const isOther = owner !== null && !isSameEmail(owner, email);
  if (isOther) clearWebSession();
  write(TOKEN_KEY, token.trim());
  if (email.trim()) write(EMAIL_KEY, email.trim());
  write(LOCAL_MODE_KEY, null);
  if (isOther) startAnew();
  else sessionChanged();
}

function isSameEmail(one: string, other: string): boolean {
  return one.trim().toLowerCase() === other.trim().toLowerCase();
}

/** Ends the session and removes everything that the browser has stored. */
export function signOutOfBrowser(): void {
  clearWebSession();
  startAnew();
}

/** Reloads the page, because this tab still holds the previous user's data in memory. */
function startAnew(): void {
  endStoringProjects();
  forgetDrafts();
  location.reload();
}

function clearWebSession(): void {
  for (const key of [TOKEN_KEY, REFRESH_KEY, EMAIL_KEY, BOARD_FOLDER_STORAGE_KEY]) {
    write(key, null);
  }
  forgetWorkSettings();
  clearDiagnosticEvents();
  clearStoredProjects();
  clearBoundaryRules();
  writeStored(CLEARED_KEY, "1");
  writeStored(CLEARED_KEY, null);
}

/**
 * Called when the service no longer accepts the token. The work and the owner's address are kept.
 */
function dropWebToken(): void {
  write(TOKEN_KEY, null);
  sessionChanged();
}

export function setWebLocalMode(isOn: boolean): void {
  write(LOCAL_MODE_KEY, isOn ? "1" : null);
  sessionChanged();
}

const EXPIRED_EVENT = "corvane:web-auth-expired";

/** `token` is the refused one. If the operator has signed in again since, nothing happens. */
export function signalWebAuthExpired(token: string): void {
  if (readWebJwt() === token) window.dispatchEvent(new Event(EXPIRED_EVENT));
}

/** Reacts when the service refuses the sign-in, and when other tabs change it. */
export function watchWebSession(): () => void {
  const followTab = ({ key }: StorageEvent) => {
    // A missing key means that the whole storage was cleared.
    if (key === null || key === CLEARED_KEY) startAnew();
    else if (key === TOKEN_KEY || key === EMAIL_KEY || key === LOCAL_MODE_KEY) sessionChanged();
  };
  /** The browser's "Back" may restore an old state of the page that has missed all events since. */
  const comeBack = ({ persisted }: PageTransitionEvent) => {
    if (!persisted) return;
    if (storedWebEmail() === session.getState().email) sessionChanged();
    else startAnew();
  };
  window.addEventListener(EXPIRED_EVENT, dropWebToken);
  window.addEventListener("storage", followTab);
  window.addEventListener("pageshow", comeBack);
  return () => {
    window.removeEventListener(EXPIRED_EVENT, dropWebToken);
    window.removeEventListener("storage", followTab);
    window.removeEventListener("pageshow", comeBack);
  };
}

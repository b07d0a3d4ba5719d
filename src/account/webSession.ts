import { createStore, useStore } from "zustand";
import { clearBoundaryRules } from "../boundaries/boundaryStore.js";
import { BOARD_FOLDER_STORAGE_KEY } from "../lib/bridge.js";
import { clearDiagnosticEvents } from "../lib/diagnostics.js";
import { forgetDrafts } from "../lib/drafts.js";
import { readStored, writeStored } from "../lib/storedValues.js";
import { forgetWorkSettings } from "../settings/workSettings.js";
import { clearStoredProjects, endStoringProjects } from "../task/project/browserProjects.js";
import { pageAccount } from "./accountLane.js";

/** Who works in this browser. On the desktop nothing of it is ever stored. */

const TOKEN_KEY = "corvane.webJwt";
const EMAIL_KEY = "corvane.webEmail";
/** Earlier versions kept a second key to the account there. */
const REFRESH_KEY = "corvane.webRefresh";
const LOCAL_MODE_KEY = "corvane.web.localMode.v1";
/** Written and removed at once: it tells the other tabs that the browser's work is gone. */
const CLEARED_KEY = "corvane.web.cleared";

/** Where the browser refuses to store anything, a session lasts as long as its page. */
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
  /** Whose work the browser holds, also after his sign-in ran out. */
  email: string | null;
  /** He works without an account. */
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
 * The browser's work belongs to the e-mail under which it was done. Whoever signs in with another
 * one finds an empty place, after a reload.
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

/** Ends the session and removes all that the browser holds. */
export function signOutOfBrowser(): void {
  clearWebSession();
  startAnew();
}

/** What this tab still holds in memory belongs to somebody who has left. */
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

/** The service doesn't take the token any more. The work stays, and so does the name of its owner. */
function dropWebToken(): void {
  write(TOKEN_KEY, null);
  sessionChanged();
}

export function setWebLocalMode(isOn: boolean): void {
  write(LOCAL_MODE_KEY, isOn ? "1" : null);
  sessionChanged();
}

const EXPIRED_EVENT = "corvane:web-auth-expired";

/** `token`: the one that was refused. A later sign-in has another one and goes on. */
export function signalWebAuthExpired(token: string): void {
  if (readWebJwt() === token) window.dispatchEvent(new Event(EXPIRED_EVENT));
}

/** Follows what the service says of the sign-in, and what other tabs do with it. */
export function watchWebSession(): () => void {
  const followTab = ({ key }: StorageEvent) => {
    // Without a key the whole storage was cleared.
    if (key === null || key === CLEARED_KEY) startAnew();
    else if (key === TOKEN_KEY || key === EMAIL_KEY || key === LOCAL_MODE_KEY) sessionChanged();
  };
  /** "Back" from another site can bring the page as it was left. It has heard of nothing since. */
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

import { createStore, useStore } from "zustand";
import { clearBoundaryRules } from "../boundaries/boundaryStore.js";
import { BOARD_FOLDER_STORAGE_KEY } from "../lib/bridge.js";
import { clearDiagnosticEvents } from "../lib/diagnostics.js";
import { forgetDrafts } from "../lib/drafts.js";
import { canStore, readStored, writeStored } from "../lib/storedValues.js";
import { forgetWorkSettings } from "../lib/workSettings.js";
import { clearStoredProjects, endStoringProjects } from "../project/browserProjects.js";
import { pageAccount } from "./accountLane.js";
import { clearDraftMarks, heldWork } from "./heldWork.js";

/**
 * Stores who is signed in to the web workspace, and whose work the browser holds: nobody's yet, or
 * that of one account. On the desktop, nothing of this is stored.
 */

const TOKEN_KEY = "corvane.webJwt";
/** The owner's address. Empty if his account has none. */
const OWNER_KEY = "corvane.webEmail";
/** Earlier versions stored a second token there, which is removed. */
const REFRESH_KEY = "corvane.webRefresh";
const LOCAL_MODE_KEY = "corvane.web.localMode.v1";
/** Changes whenever the browser's work is removed, which also tells the other tabs. */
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
  /**
   * The address of the account to which the stored work belongs, even after the sign-in has expired.
   * Empty if the account has none, and null while the work is nobody's.
   */
  owner: string | null;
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

function readOwner(): string | null {
  // Earlier versions stored nothing for an account without an address.
  return read(OWNER_KEY)?.trim() ?? (hasWebSession() ? "" : null);
}

/** As long as this is the same, the browser's work has the same owner. */
export function workGeneration(): string | null {
  return read(CLEARED_KEY);
}

function readSession(): WebSession {
  return {
    isSignedIn: hasWebSession(),
    owner: readOwner(),
    isLocalMode: read(LOCAL_MODE_KEY) === "1",
  };
}

function sessionChanged(): void {
  session.setState(readSession());
  pageAccount.accountChanged();
}

/** Whether signing in with this account removes work. Ask the operator before that. */
export function removesWork(email: string): boolean {
  return !isOwnWork(email) && heldWork() !== null;
}

/**
 * Work that is nobody's goes to the first account that signs in. Accounts without an address can't
 * be told apart, so each of them counts as another one.
 */
function isOwnWork(email: string): boolean {
  const owner = readOwner();
  if (owner === null) return true;
  return owner !== "" && owner.toLowerCase() === email.trim().toLowerCase();
}

/**
 * Removes the stored work if it belongs to another account, and then reloads the page. Returns false,
 * and signs nobody in, if the storage is too full to keep the owner: the next account would take over
 * his work.
 */
export function storeWebSession(token: string, email: string): boolean {
  const isOther = !isOwnWork(email);
  if (isOther) clearWebSession();
  write(OWNER_KEY, email.trim());
  const isKept = !unkept.has(OWNER_KEY) || !canStore();
  if (isKept) {
    write(TOKEN_KEY, token.trim());
    write(LOCAL_MODE_KEY, null);
  } else unkept.delete(OWNER_KEY);
  if (isOther) startAnew();
  else sessionChanged();
  return isKept;
}

/** Ends the session and removes everything that the browser has stored. */
export function removeWork(): void {
  write(LOCAL_MODE_KEY, null);
  clearWebSession();
  startAnew();
}

/**
 * A tab that shows another site meanwhile keeps its unsent texts, and isn't told that the work was
 * removed. Call this before anything is shown.
 */
export function forgetFormerDrafts(): void {
  const generation = workGeneration() ?? "";
  try {
    if ((sessionStorage.getItem(CLEARED_KEY) ?? generation) !== generation) forgetDrafts();
    sessionStorage.setItem(CLEARED_KEY, generation);
  } catch {
    // A browser that stores nothing keeps no texts either.
  }
}

/** Reloads the page, because this tab still holds the previous user's data in memory. */
function startAnew(): void {
  endStoringProjects();
  forgetDrafts();
  // The address may name a task that is gone.
  history.replaceState(null, "", "#/");
  location.reload();
}

function clearWebSession(): void {
  const generation = `${Date.now()}-${Math.random()}`;
  // First, so that no tab stores the late answer to a question of the former owner.
  write(CLEARED_KEY, generation);
  for (const key of [TOKEN_KEY, REFRESH_KEY, OWNER_KEY, BOARD_FOLDER_STORAGE_KEY]) {
    write(key, null);
  }
  forgetWorkSettings();
  clearDiagnosticEvents();
  clearStoredProjects();
  clearDraftMarks();
  clearBoundaryRules();
  // A full storage has room for it only now.
  if (unkept.has(CLEARED_KEY)) write(CLEARED_KEY, generation);
}

/** Called when the service no longer accepts the token. The work stays, and so does its owner. */
function dropWebToken(): void {
  const owner = readOwner();
  // The token goes first, since a full storage has no room for the owner beside it.
  write(TOKEN_KEY, null);
  write(OWNER_KEY, owner);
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
  const generation = workGeneration();
  const followTab = ({ key }: StorageEvent) => {
    // A missing key means that the whole storage was cleared.
    if (key === null || key === CLEARED_KEY) startAnew();
    else if (key === TOKEN_KEY || key === OWNER_KEY || key === LOCAL_MODE_KEY) sessionChanged();
  };
  /** The browser's "Back" may restore an old state of the page that has missed all events since. */
  const comeBack = ({ persisted }: PageTransitionEvent) => {
    if (!persisted) return;
    if (workGeneration() === generation) sessionChanged();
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

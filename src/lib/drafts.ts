/**
 * Keeps what the operator typed but hasn't sent. A draft survives when its form closes or the
 * window reloads, and on the desktop also the end of the window. It is removed when it was sent, and
 * when the operator empties the field.
 */
import { useMemo } from "react";
import { useStore } from "zustand";
import { createStore } from "zustand/vanilla";
import { isJsonObject, isText, membersOf, parseJson } from "../../common/lib/json.js";
import { isWebShell } from "./bridge.js";
import { readStored, whenStoredValuesOpen, writeStored } from "./storedValues.js";

/**
 * A kind of form. A stored draft that doesn't have the shape of `empty` is ignored. An empty list
 * there says nothing about its entries.
 */
export interface DraftForm<Draft> {
  name: string;
  empty: Draft;
  /** Its drafts are gone when the window closes. */
  endsWithWindow?: true;
}

const keyOf = ({ name }: { name: string }, place: string) => `cv.${name}.draft.${place}`;
const KEY = /^cv\.[a-z-]+\.draft\./;
/** Holds all drafts that outlive the window, since a board's path can be too long for a key. */
const LASTING_KEY = "corvane.drafts";

/** The stored texts by key: a string as it is, everything else as JSON. */
const drafts = createStore<ReadonlyMap<string, string>>()(() => new Map(storedDrafts()));
whenStoredValuesOpen(() =>
  drafts.setState(new Map([...drafts.getState(), ...lastingDrafts()]), true),
);

/** `place` names what the form belongs to, such as a board, a task or a lane. */
export function useDraft<Draft>(
  form: DraftForm<Draft>,
  place: string,
): [Draft, (draft: Draft) => void] {
  const text = useStore(drafts, (all) => all.get(keyOf(form, place)));
  const draft = useMemo(() => parseDraft(form, text), [form, text]);
  return [draft, (changed) => writeDraft(form, place, changed)];
}

export function readDraft<Draft>(form: DraftForm<Draft>, place: string): Draft {
  return parseDraft(form, drafts.getState().get(keyOf(form, place)));
}

export function writeDraft<Draft>(form: DraftForm<Draft>, place: string, draft: Draft): void {
  const key = keyOf(form, place);
  const written = textOf(draft);
  const text = written === textOf(form.empty) ? null : written;
  drafts.setState(changed(drafts.getState(), key, text), true);
  if (!isWebShell() && !form.endsWithWindow) {
    const lasting = Object.fromEntries(changed(lastingDrafts(), key, text));
    writeStored(LASTING_KEY, JSON.stringify(lasting));
  }
  try {
    if (text === null) sessionStorage.removeItem(key);
    else sessionStorage.setItem(key, text);
  } catch {
    // The storage is full or refused. The draft is then lost when the page reloads.
  }
}

function changed(drafts: Iterable<[string, string]>, key: string, text: string | null) {
  const all = new Map(drafts);
  if (text === null) all.delete(key);
  else all.set(key, text);
  return all;
}

/** Removes the draft, unless the operator changed it while it was being sent. */
export function dropSentDraft<Draft>(form: DraftForm<Draft>, place: string, sent: Draft): void {
  if (textOf(readDraft(form, place)) === textOf(sent)) writeDraft(form, place, form.empty);
}

export function hasDrafts(): boolean {
  return drafts.getState().size > 0;
}

/** Returns a function that stops it. */
export function onDraftsChange(listener: () => void): () => void {
  return drafts.subscribe(listener);
}

/** Called when somebody else will use this browser. */
export function forgetDrafts(): void {
  drafts.setState(new Map(), true);
  try {
    for (const [key] of storedDrafts()) sessionStorage.removeItem(key);
  } catch {
    // The storage can't be reached, so it holds no drafts.
  }
}

function storedDrafts(): [key: string, text: string][] {
  try {
    return Object.entries({ ...sessionStorage }).filter(([key]) => KEY.test(key));
  } catch {
    return [];
  }
}

function lastingDrafts(): [key: string, text: string][] {
  const stored = Object.entries(membersOf(parseJson(readStored(LASTING_KEY) ?? "")));
  return stored.flatMap(([key, text]) => (isText(text) ? [[key, text]] : []));
}

function textOf(draft: unknown): string {
  return typeof draft === "string" ? draft : JSON.stringify(draft);
}

function parseDraft<Draft>({ empty }: DraftForm<Draft>, text = ""): Draft {
  const draft = typeof empty === "string" ? text : parseJson(text);
  return isLike(draft, empty) ? draft : empty;
}

function isLike<Model>(value: unknown, model: Model): value is Model & {} {
  if (Array.isArray(model)) {
    const [entry] = model;
    return Array.isArray(value) && (!entry || value.every((each) => isLike(each, entry)));
  }
  return isJsonObject(model)
    ? isJsonObject(value) &&
        Object.entries(model).every(([name, member]) => isLike(value[name], member))
    : typeof value === typeof model;
}

/**
 * What the operator typed and hasn't sent. It outlives its form and a reload of the window, and goes
 * when it was sent, when he empties it, or when the window closes.
 */
import { useMemo } from "react";
import { useStore } from "zustand";
import { createStore } from "zustand/vanilla";
import { isJsonObject, parseJson } from "../../common/lib/json.js";

/** A kind of form. Its empty draft shows what a stored one must look like. */
export interface DraftForm<Draft> {
  name: string;
  empty: Draft;
}

const keyOf = ({ name }: { name: string }, place: string) => `cv.${name}.draft.${place}`;
const KEY = /^cv\.[a-z-]+\.draft\./;

/** By key, as they are stored. */
const drafts = createStore<ReadonlyMap<string, string>>()(() => new Map(storedDrafts()));

/** `place` says what the form is about: a board, a task, a lane. */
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
  const text = textOf(draft);
  const isEmpty = text === textOf(form.empty);
  const changed = new Map(drafts.getState());
  if (isEmpty) changed.delete(key);
  else changed.set(key, text);
  drafts.setState(changed, true);
  try {
    if (isEmpty) sessionStorage.removeItem(key);
    else sessionStorage.setItem(key, text);
  } catch {
    // Storage is full or refused: the draft then lasts until the page is loaded again.
  }
}

/** What was written while the draft was on its way isn't in what was sent, and stays. */
export function dropSentDraft<Draft>(form: DraftForm<Draft>, place: string, sent: Draft): void {
  if (textOf(readDraft(form, place)) === textOf(sent)) writeDraft(form, place, form.empty);
}

/** For the next person at this browser. */
export function forgetDrafts(): void {
  drafts.setState(new Map(), true);
  try {
    for (const [key] of storedDrafts()) sessionStorage.removeItem(key);
  } catch {
    // What can't be reached holds no draft either.
  }
}

function storedDrafts(): [key: string, text: string][] {
  try {
    return Object.entries({ ...sessionStorage }).filter(([key]) => KEY.test(key));
  } catch {
    return [];
  }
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
    return Array.isArray(value) && value.every((each) => isLike(each, model[0]));
  }
  return isJsonObject(model)
    ? isJsonObject(value) &&
        Object.entries(model).every(([name, member]) => isLike(value[name], member))
    : typeof value === typeof model;
}

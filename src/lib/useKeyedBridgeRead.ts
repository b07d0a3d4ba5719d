import { useEffect, useRef, useState } from "react";
import { plainErrorText } from "./errorTexts.js";

export interface KeyedRead<Value> {
  value: Value | null;
  reading: boolean;
  error: string | null;
  refresh: () => void;
}

interface State<Value> extends Omit<KeyedRead<Value>, "refresh"> {
  identity: unknown;
}

/** Stands for a missing key. It differs from every real one. */
const NO_KEY = Symbol("no key");

/**
 * Reads a value from the main process for a key, and never shows the answer for an earlier key.
 * While the same key is read again, the last value stays on screen.
 */
export function useKeyedBridgeRead<Key, Value>(
  key: Key | null | undefined,
  loader: (key: Key) => Promise<Value>,
  { identity: identify }: { identity?: (key: Key) => unknown } = {},
): KeyedRead<Value> {
  const identity = isMissing(key) ? NO_KEY : identify ? identify(key) : key;
  const [state, setState] = useState<State<Value>>(() => emptyState(NO_KEY));
  const [refreshes, setRefreshes] = useState(0);
  const newestLoader = useRef(loader);
  newestLoader.current = loader;

  // biome-ignore lint/correctness/useExhaustiveDependencies: reads again for each refresh
  useEffect(() => {
    if (isMissing(key)) {
      setState(emptyState(NO_KEY));
      return;
    }
    let isNewest = true;
    const change = (changes: Partial<State<Value>>) => {
      if (!isNewest) return;
      setState((held) => ({
        ...(Object.is(held.identity, identity) ? held : emptyState<Value>(identity)),
        ...changes,
      }));
    };
    change({ reading: true });
    newestLoader.current(key).then(
      (value) => change({ value, reading: false, error: null }),
      (error: unknown) => change({ reading: false, error: plainErrorText(error) }),
    );
    return () => {
      isNewest = false;
    };
  }, [key, identity, refreshes]);

  const refresh = () => setRefreshes((count) => count + 1);
  if (!Object.is(state.identity, identity)) {
    return { value: null, reading: identity !== NO_KEY, error: null, refresh };
  }
  const { value, reading, error } = state;
  return { value, reading, error, refresh };
}

function emptyState<Value>(identity: unknown): State<Value> {
  return { identity, value: null, reading: false, error: null };
}

function isMissing(key: unknown): key is null | undefined {
  return key === null || key === undefined;
}

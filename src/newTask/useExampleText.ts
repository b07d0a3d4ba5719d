import { type SyntheticEvent, useRef } from "react";

type TextField = HTMLInputElement | HTMLTextAreaElement;

/**
 * For a field that may contain an example. The first click or focus selects the text, so that
 * typing replaces it.
 */
export function useExampleText(isExample: boolean) {
  const isVisited = useRef(false);
  const select = (event: SyntheticEvent<TextField>) => {
    if (!isExample || isVisited.current) return;
    event.currentTarget.select();
    // After a click, the browser would move the caret, which undoes the selection.
    event.preventDefault();
  };
  return {
    onFocus: select,
    onMouseUp(event: SyntheticEvent<TextField>) {
      select(event);
      isVisited.current = true;
    },
    onBlur() {
      isVisited.current = true;
    },
  };
}

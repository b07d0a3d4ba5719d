import { type MouseEvent, type SyntheticEvent, useRef } from "react";

type TextField = HTMLInputElement | HTMLTextAreaElement;

/**
 * For a field that may contain an example. The first click or focus selects the text, so that
 * typing replaces it.
 */
export function useExampleText(isExample: boolean) {
  const isVisited = useRef(false);
  const select = ({ currentTarget }: SyntheticEvent<TextField>) => {
    if (isExample && !isVisited.current) currentTarget.select();
  };
  return {
    onFocus: select,
    // A click first focuses the field. Then the browser moves the caret, which would undo the
    // selection.
    onMouseUp(event: MouseEvent<TextField>) {
      if (isExample && !isVisited.current) event.preventDefault();
      select(event);
      isVisited.current = true;
    },
    onBlur() {
      isVisited.current = true;
    },
  };
}

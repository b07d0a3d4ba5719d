import { type SyntheticEvent, useRef } from "react";

type TextField = HTMLInputElement | HTMLTextAreaElement;

/** For a field that may hold an example: the first visit selects it, so that typing replaces it. */
export function useExampleText(isExample: boolean) {
  const isVisited = useRef(false);
  const select = ({ currentTarget }: SyntheticEvent<TextField>) => {
    if (isExample && !isVisited.current) currentTarget.select();
  };
  return {
    onFocus: select,
    // The press that brings the focus places the caret too, after the focus.
    onClick(event: SyntheticEvent<TextField>) {
      select(event);
      isVisited.current = true;
    },
    onBlur() {
      isVisited.current = true;
    },
  };
}

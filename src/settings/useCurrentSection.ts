import { useEffect, useRef, useState } from "react";

/** After one of these events, the operator is scrolling and the page stops doing it. */
export const TAKES_OVER = ["wheel", "pointerdown", "keydown"];

/**
 * Returns the section on screen, and a function to set it after a click. Without that, a short
 * section near the end would never be current, because it can't reach the top.
 */
export function useCurrentSection(
  ids: readonly string[],
): [current: string | undefined, choose: (id: string) => void] {
  const [current, setCurrent] = useState(ids[0]);
  const isChosen = useRef(false);
  const all = ids.join(" ");

  useEffect(() => {
    const follow = ({ target }: Event) => {
      if (!isChosen.current) setCurrent(sectionInSight(all.split(" "), target));
    };
    const takeOver = () => {
      isChosen.current = false;
    };
    document.addEventListener("scroll", follow, true);
    for (const event of TAKES_OVER) document.addEventListener(event, takeOver, true);
    return () => {
      document.removeEventListener("scroll", follow, true);
      for (const event of TAKES_OVER) document.removeEventListener(event, takeOver, true);
    };
  }, [all]);

  const choose = (id: string) => {
    isChosen.current = true;
    setCurrent(id);
  };
  return [current, choose];
}

/**
 * The last section that begins in the upper half of the window. At the end of the page, the last
 * section.
 */
function sectionInSight(ids: readonly string[], scroller: EventTarget | null): string | undefined {
  const tops = ids
    .flatMap((id) => {
      const section = document.getElementById(id);
      return section ? [{ id, top: section.getBoundingClientRect().top }] : [];
    })
    .sort((a, b) => a.top - b.top);
  const box = scroller instanceof Element ? scroller : document.documentElement;
  const isAtEnd = box.scrollTop + box.clientHeight >= box.scrollHeight - 1;
  if (isAtEnd) return tops.at(-1)?.id;
  return (tops.findLast(({ top }) => top < window.innerHeight / 2) ?? tops[0])?.id;
}

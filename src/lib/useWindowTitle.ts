import { useEffect } from "react";
import { PRODUCT_NAME, WINDOW_TITLE } from "../../common/product.js";
import { getTavrinBridge } from "./bridge.js";

/** Puts the subject into the window's title while the component is on screen. */
export function useWindowTitle(subject: string | null | undefined): void {
  const name = subject?.trim();
  useEffect(() => {
    applyTitle(name ? `${name} · ${PRODUCT_NAME}` : WINDOW_TITLE);
  }, [name]);
  useEffect(() => () => applyTitle(WINDOW_TITLE), []);
}

function applyTitle(title: string): void {
  document.title = title;
  getTavrinBridge()
    ?.setWindowTitle(title)
    .catch(() => {});
}

/**
 * Switches off what is typical of a browser: its context menu, new windows and dropped files.
 * `pageScript` inserts this function into pages as text.
 */
export function tameBrowser(tell: (wish: [kind: "newWindow", address: string]) => void): void {
  const isTextField = (event: Event) =>
    event
      .composedPath()
      .some(
        (node) =>
          node instanceof HTMLTextAreaElement ||
          node instanceof HTMLInputElement ||
          (node instanceof HTMLElement && node.isContentEditable),
      );

  addEventListener("contextmenu", (event) => {
    if (!isTextField(event)) event.preventDefault();
  });

  // Otherwise, dropping a file or link would replace the page.
  for (const type of ["dragover", "drop"] as const) {
    addEventListener(type, (event) => {
      const files = event.dataTransfer?.types.includes("Files");
      if (event.defaultPrevented || (isTextField(event) && !files)) return;
      event.preventDefault();
      if (event.dataTransfer) event.dataTransfer.dropEffect = "none";
    });
  }

  const askForWindow = (address: string) => tell(["newWindow", address]);
  window.open = (address) => {
    askForWindow(new URL(address ?? "", document.baseURI).href);
    return null;
  };
  for (const type of ["click", "auxclick"] as const) {
    addEventListener(
      type,
      (event) => {
        const link = event
          .composedPath()
          .find((node) => node instanceof HTMLAnchorElement || node instanceof HTMLAreaElement);
        if (!link?.href || event.button === 2) return;
        const here = ["", "_self", "_top", "_parent"].includes(link.target.toLowerCase());
        const plain = event.button === 0 && !event.ctrlKey && !event.metaKey && !event.shiftKey;
        if (here && plain) return;
        event.preventDefault();
        askForWindow(link.href);
      },
      true,
    );
  }
}

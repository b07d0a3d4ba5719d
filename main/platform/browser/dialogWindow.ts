import { FRAME_HEIGHT, type PromptWindow, type Rectangle } from "../desktop.js";
import { pause } from "../heldFiles.js";
import { attempt } from "./attempt.js";
import type { Browser } from "./browserProcess.js";
import { callInPage, evaluate } from "./evaluate.js";
import { groundPage, htmlAddress, showIcon } from "./groundPage.js";
import { tamePageScript } from "./pageScript.js";

export interface DialogPage {
  title: string;
  html: string;
  width: number;
  /** "fit" gives the page the height that it needs. */
  height: number | "fit";
  background: string | Ground;
}

export interface Ground {
  light: string;
  dark: string;
}

export interface DialogWindow extends PromptWindow {
  /** Calls a global function of the page with these values. */
  call(name: string, ...values: unknown[]): Promise<unknown>;
}

/** The window to which a dialog belongs. It accepts no input while the dialog is open. */
export interface DialogOwner {
  icon: string;
  bounds(): Rectangle;
  /**
   * Blocks the window. If the user turns to it, `turnTo` shows the dialog. Returns a function that
   * unblocks it.
   */
  block(turnTo: () => void): () => void;
  closed: Promise<void>;
}

/** How long a window may remain after its page was closed. */
const CLOSING_MS = 500;
/** The height before the page was measured. */
const FIRST_HEIGHT = 200;

/** Opens a small separate window. Its page has no access to the main process and can't navigate. */
export async function openDialogWindow(
  browser: Browser,
  page: DialogPage,
  { owner, workAreas }: { owner: DialogOwner | undefined; workAreas: readonly Rectangle[] },
): Promise<DialogWindow> {
  const { connection } = browser;
  const { session, targetId } = await browser.openPage(groundPage(page));
  const destroy = () => attempt(connection.send("Target.closeTarget", { targetId }));
  const focus = () => attempt(session.send("Page.bringToFront"));
  const unblock = owner?.block(focus);
  void owner?.closed.then(destroy);

  const closed = untilGone(browser, targetId).then(() => unblock?.());

  const { windowId } = await connection.send("Browser.getWindowForTarget", { targetId });
  const resize = (height: number) =>
    connection.send("Browser.setContentsSize", { windowId, width: page.width, height });

  const around = owner?.bounds() ?? workAreas[0];
  const display = workAreas.find((area) => around && holdsMiddleOf(area, around)) ?? workAreas[0];
  const tallest = display ? display.height - FRAME_HEIGHT : Number.POSITIVE_INFINITY;

  async function place(height: number): Promise<void> {
    if (around && display) {
      const middle = around.x + (around.width - page.width) / 2;
      const wanted = around.y + Math.max(0, around.height - height) / 3;
      // Keeps the dialog completely on the display, so that its buttons can be reached.
      const rightmost = display.x + display.width - page.width;
      const lowest = display.y + tallest - height;
      const left = Math.round(Math.max(display.x, Math.min(middle, rightmost)));
      const top = Math.round(Math.max(display.y, Math.min(wanted, lowest)));
      await connection.send("Browser.setWindowBounds", { windowId, bounds: { left, top } });
    }
    await resize(height);
  }

  async function load(): Promise<void> {
    await session.send("Page.enable");
    await session.send("Page.addScriptToEvaluateOnNewDocument", { source: tamePageScript() });
    const loaded = new Promise<boolean>((resolve) => {
      session.on("Page.loadEventFired", () => resolve(true));
      session.on("Page.frameStoppedLoading", () => resolve(false));
    });
    const { errorText } = await session.send("Page.navigate", { url: htmlAddress(page.html) });
    // Escape stops the loading, and would leave an empty window. It counts as closing.
    if (errorText || !(await Promise.race([loaded, closed]))) {
      destroy();
      await closed;
    }
    // From here on, any navigation would lead to another page, so the window is closed.
    session.on("Page.frameStartedNavigating", destroy);
    await evaluate(session, `(${showIcon})(${JSON.stringify(owner?.icon ?? "")})`);
  }

  try {
    await place(page.height === "fit" ? FIRST_HEIGHT : page.height);
    await load();
    let { height } = page;
    if (height === "fit") {
      height = Math.min(Number(await evaluate(session, "document.body.offsetHeight")), tallest);
      await place(height);
    }
    // The user can't resize the dialog, and GNOME may have given it back its first size.
    const keepSize = () => attempt(resize(height));
    session.on("Page.frameResized", keepSize);
    keepSize();
    // The user may have turned to the other window while this one opened.
    focus();
  } catch (error) {
    // If the user closed the window this early, that is an answer. Any other error means that the
    // dialog couldn't be shown.
    const wasClosed = await Promise.race([closed.then(() => true), pause(CLOSING_MS)]);
    if (!wasClosed) {
      destroy();
      throw error;
    }
  }
  return {
    closed,
    destroy,
    evaluate: (expression) => evaluate(session, expression),
    call: (name, ...values) => callInPage(session, name, ...values),
  };
}

function holdsMiddleOf(area: Rectangle, { x, y, width, height }: Rectangle): boolean {
  const right = x + width / 2 - area.x;
  const down = y + height / 2 - area.y;
  return right >= 0 && right < area.width && down >= 0 && down < area.height;
}

function untilGone({ connection, ended }: Browser, targetId: string): Promise<void> {
  return new Promise((resolve) => {
    const stop = connection.on("Target.targetDestroyed", (target) => {
      if (target.targetId !== targetId) return;
      stop();
      resolve();
    });
    void ended.then(() => resolve());
  });
}

import type { PromptWindow, Rectangle } from "../desktop.js";
import type { Browser } from "./browserProcess.js";
import { callInPage, evaluate } from "./evaluate.js";
import { groundPage, showIcon } from "./groundPage.js";
import { tamePageScript } from "./pageScript.js";

export interface DialogPage {
  title: string;
  html: string;
  width: number;
  /** "fit": as much as the page needs. */
  height: number | "fit";
  background: string | Ground;
}

export interface Ground {
  light: string;
  dark: string;
}

export interface DialogWindow extends PromptWindow {
  /** Calls a global function of the page with values. */
  call(name: string, ...values: unknown[]): Promise<unknown>;
}

/** The window that a dialog belongs to. It takes no input while the dialog is open. */
export interface DialogOwner {
  icon: string;
  bounds(): Rectangle;
  /** Whoever turns to the window meanwhile is sent on to the dialog. */
  block(turnTo: () => void): () => void;
  closed: Promise<void>;
}

/** Before a page is measured. */
const FIRST_HEIGHT = 200;

/** A small window of its own. Its page has no bridge and can't go anywhere. */
export async function openDialogWindow(
  browser: Browser,
  { title, html, width, height, background }: DialogPage,
  surroundings: { owner: DialogOwner | undefined; workArea: Rectangle | undefined },
): Promise<DialogWindow> {
  const { connection } = browser;
  const { session, targetId } = await browser.openPage(
    groundPage({ title, background }, surroundings.owner?.icon),
  );

  const closed = new Promise<void>((resolve) => {
    connection.on("Target.targetDestroyed", (target) => {
      if (target.targetId === targetId) resolve();
    });
    void browser.ended.then(() => resolve());
  });
  const destroy = () => void connection.send("Target.closeTarget", { targetId }).catch(() => {});
  const turnTo = () => void session.send("Page.bringToFront").catch(() => {});
  const unblock = surroundings.owner?.block(turnTo);
  void closed.then(unblock);
  void surroundings.owner?.closed.then(destroy);

  try {
    const { windowId } = await connection.send("Browser.getWindowForTarget", { targetId });
    const setHeight = async (contentHeight: number) => {
      const around = surroundings.owner?.bounds() ?? surroundings.workArea;
      if (around) {
        const left = Math.round(around.x + (around.width - width) / 2);
        const top = Math.round(around.y + Math.max(0, around.height - contentHeight) / 3);
        await connection.send("Browser.setWindowBounds", { windowId, bounds: { left, top } });
      }
      const size = { width, height: contentHeight };
      await connection.send("Browser.setContentsSize", { windowId, ...size });
    };
    await setHeight(height === "fit" ? FIRST_HEIGHT : height);

    await session.send("Page.enable");
    await session.send("Page.addScriptToEvaluateOnNewDocument", { source: tamePageScript() });
    const loaded = new Promise<void>((resolve) => {
      session.on("Page.loadEventFired", () => resolve());
    });
    const address = `data:text/html;charset=utf-8,${encodeURIComponent(html)}`;
    await session.send("Page.navigate", { url: address });
    await Promise.race([loaded, closed]);
    await evaluate(session, `(${showIcon})(${JSON.stringify(surroundings.owner?.icon ?? "")})`);
    if (height === "fit") {
      await setHeight(Number(await evaluate(session, "document.body.offsetHeight")));
    }
    // From here on every other page would be a stranger.
    session.on("Page.frameStartedNavigating", destroy);
  } catch (error) {
    destroy();
    throw error;
  }
  return {
    closed,
    destroy,
    evaluate: (expression) => evaluate(session, expression),
    call: (name, ...values) => callInPage(session, name, ...values),
  };
}

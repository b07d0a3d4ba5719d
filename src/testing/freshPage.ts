/** Each test file finds the page as if it had just been opened, with all that the components need. */
import { cleanup, configure, getConfig } from "@testing-library/react";
import { afterAll, afterEach } from "vitest";

/** What the components' toolkit asks of a browser and a test's page lacks. */
class StillObserver {
  observe() {}
  unobserve() {}
  disconnect() {}
}

// Some tests of the page run without one.
if (typeof window !== "undefined") {
  globalThis.ResizeObserver ??= StillObserver;
  if (!("IntersectionObserver" in globalThis)) {
    Object.assign(globalThis, { IntersectionObserver: StillObserver });
  }
  Element.prototype.scrollIntoView ??= () => {};
  Element.prototype.hasPointerCapture ??= () => false;

  document.body.replaceChildren();
  localStorage.clear();
  sessionStorage.clear();
  history.replaceState(null, "", "/");
  Reflect.deleteProperty(window, "tavrin");
  forgetListeners();
}

afterEach(cleanup);

const { asyncWrapper } = getConfig();
// A test may put clocks of its own in the place of these.
const { setImmediate } = globalThis;
configure({
  // How long a test waits for what the page is to show. Only a failure or a busy machine takes as long.
  asyncUtilTimeout: 10_000,
  // A part that is on the page listens to its store a moment later, and a press before that is lost on it.
  asyncWrapper: (wait) =>
    asyncWrapper(async () => {
      const found = await wait();
      await new Promise((resolve) => setImmediate(resolve));
      return found;
    }),
});

/** Modules may listen to the window for good, and here it outlives them. */
function forgetListeners(): void {
  // A test may put another in its place.
  const page = window;
  const listen = page.addEventListener;
  const listening: Parameters<typeof listen>[] = [];
  page.addEventListener = (...listener: Parameters<typeof listen>) => {
    listening.push(listener);
    listen(...listener);
  };
  afterAll(() => {
    page.addEventListener = listen;
    for (const listener of listening) page.removeEventListener(...listener);
  });
}

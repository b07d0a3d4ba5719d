/**
 * Gives each test file a page that looks as if it had just been opened, with everything that the
 * components need.
 */
import { cleanup, configure, getConfig } from "@testing-library/react";
import { afterAll, afterEach } from "vitest";

/** The component library needs this browser feature, which the test environment lacks. */
class StillObserver {
  observe() {}
  unobserve() {}
  disconnect() {}
}

// Some tests of the page's code run without a page.
if (typeof window !== "undefined") {
  globalThis.ResizeObserver ??= StillObserver;
  if (!("IntersectionObserver" in globalThis)) {
    Object.assign(globalThis, { IntersectionObserver: StillObserver });
  }
  Element.prototype.scrollIntoView ??= () => {};
  document.elementFromPoint ??= () => null;
  Element.prototype.hasPointerCapture ??= () => false;

  // Newer versions of Node.js have storages of their own, which hide those of the page.
  const { localStorage, sessionStorage } = Reflect.get(globalThis, "jsdom").window;
  Object.assign(globalThis, { localStorage, sessionStorage });

  document.body.replaceChildren();
  localStorage.clear();
  sessionStorage.clear();
  history.replaceState(null, "", "/");
  Reflect.deleteProperty(window, "tavrin");
  forgetListeners();
}
forgetIntervals();

afterEach(cleanup);

const { asyncWrapper } = getConfig();
// Kept here, because a test may replace them with fake timers.
const { setImmediate } = globalThis;
configure({
  // How long a test waits for something to appear. Only a failure or a busy computer takes that
  // long.
  asyncUtilTimeout: 30_000,
  // Components subscribe to their store shortly after they appear. A click before that would have
  // no effect.
  asyncWrapper: (wait) =>
    asyncWrapper(async () => {
      const found = await wait();
      await new Promise((resolve) => setImmediate(resolve));
      return found;
    }),
});

/** Some modules ask the main process again and again. Later tests would hear of that. */
function forgetIntervals(): void {
  // Kept here, because a test may replace them with fake timers.
  const { setInterval: begin, clearInterval: end } = globalThis;
  const running: ReturnType<typeof begin>[] = [];
  globalThis.setInterval = ((...task: Parameters<typeof begin>) => {
    const interval = begin(...task);
    running.push(interval);
    return interval;
  }) as typeof begin;
  afterAll(() => {
    globalThis.setInterval = begin;
    for (const interval of running) end(interval);
  });
}

/**
 * Some modules add listeners to the window and never remove them. Without this, they would affect
 * later tests.
 */
function forgetListeners(): void {
  // Kept here, because a test may replace `window`.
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

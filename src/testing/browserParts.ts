/** What the components' toolkit asks of a browser and a test's page lacks. */
class StillObserver {
  observe() {}
  unobserve() {}
  disconnect() {}
}

// Some tests of the page run without one.
if (typeof Element !== "undefined") {
  globalThis.ResizeObserver ??= StillObserver;
  if (!("IntersectionObserver" in globalThis)) {
    Object.assign(globalThis, { IntersectionObserver: StillObserver });
  }
  Element.prototype.scrollIntoView ??= () => {};
  Element.prototype.hasPointerCapture ??= () => false;
}

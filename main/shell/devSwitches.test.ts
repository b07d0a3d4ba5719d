/*
 * Covers the functions that read development variables, with plain objects in place of the real
 * environment. The first test passes the same variables with `isPackaged` false and then true, so
 * the second half can't succeed merely because a variable was unset.
 */
import { resolve } from "node:path";
import { expect, test } from "vitest";
import { UPDATE_FEED_URL } from "../../common/product.js";
import {
  getDevAuthToken,
  resolveCaptureConfig,
  resolveOutsideBase,
  resolveUpdateSwitches,
} from "./devSwitches.js";

test("an installed build ignores all development variables", () => {
  const environment = {
    CORVANE_DEV_JWT: " a-token ",
    CORVANE_ALLOW_DEV_UPDATE_CHECK: "true",
    CORVANE_UPDATE_FEED_URL: " http://localhost:1 ",
    CORVANE_UPDATE_KEY: "a-key",
    CORVANE_OUTSIDE_BASE: "http://127.0.0.1:1",
    CV_CAPTURE_BOARD: "board",
    CV_CAPTURE_OUT: "/out",
  };
  expect(getDevAuthToken(false, environment)).toBe("a-token");
  expect(resolveCaptureConfig(false, environment)).toMatchObject({ board: resolve("board") });
  const own = { mayCheck: true, feedUrl: "http://localhost:1", key: "a-key" };
  expect(resolveUpdateSwitches(false, environment)).toEqual(own);
  expect(resolveOutsideBase(false, environment)).toBe("http://127.0.0.1:1");

  expect(resolveOutsideBase(true, environment)).toBeNull();
  expect(getDevAuthToken(true, environment)).toBeNull();
  expect(resolveCaptureConfig(true, environment)).toBeNull();
  // Comparing with an empty environment shows that no variable has any influence, without
  // repeating the built-in values.
  expect(resolveUpdateSwitches(true, environment)).toEqual(resolveUpdateSwitches(true, {}));
});

test("a variable that is blank or only nearly right counts as unset", () => {
  const environment = {
    CORVANE_DEV_JWT: "  ",
    CORVANE_ALLOW_DEV_UPDATE_CHECK: "TRUE",
    CORVANE_UPDATE_FEED_URL: " ",
    CORVANE_OUTSIDE_BASE: "https://vendors.example.com",
  };
  expect(getDevAuthToken(false, environment)).toBeNull();
  // An `https:` origin never starts with `http:`, so this is refused whatever `privateOrigin`
  // makes of the host.
  expect(resolveOutsideBase(false, environment)).toBeNull();
  expect(resolveUpdateSwitches(false, environment)).toMatchObject({
    mayCheck: false,
    feedUrl: UPDATE_FEED_URL,
  });
});

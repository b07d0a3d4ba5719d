import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    include: ["{common,main,src,tools}/**/*.test.{ts,tsx}"],
    testTimeout: 20_000,
  },
});

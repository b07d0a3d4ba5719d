import react from "@vitejs/plugin-react";
import { defineConfig, type Plugin } from "vite";
import { type Allowed, contentPolicy, withContentPolicy } from "./tools/contentPolicy.js";

/** The development server's page needs inline scripts and a socket; the built one never does. */
const IN_DEVELOPMENT: Allowed = {
  "script-src": ["'unsafe-inline'"],
  "connect-src": ["ws://localhost:5173"],
};

/** The page. `npm run dev` serves it on the one port that a development run trusts. */
export default defineConfig(({ command }) => ({
  base: "./",
  plugins: [
    react(),
    classicScript(),
    withContentPolicy(contentPolicy(command === "serve" ? IN_DEVELOPMENT : {})),
  ],
  server: { host: "127.0.0.1", port: 5173, strictPort: true },
  build: {
    outDir: "build/dist",
    target: "es2023",
    // A page loaded from a file is refused module scripts, so it is one classic script.
    modulePreload: false,
    cssCodeSplit: false,
    assetsInlineLimit: 0,
    chunkSizeWarningLimit: 4000,
    rollupOptions: { output: { format: "iife" } },
  },
}));

function classicScript(): Plugin {
  return {
    name: "classic-script",
    apply: "build",
    transformIndexHtml: {
      order: "post",
      handler: (html) =>
        html
          .replace(/<script type="module" crossorigin/, "<script defer")
          .replace(/<link rel="stylesheet" crossorigin/, '<link rel="stylesheet"'),
    },
  };
}

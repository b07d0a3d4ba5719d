import react from "@vitejs/plugin-react";
import { defineConfig, type Plugin } from "vite";

/** The page. `npm run dev` serves it on the one port that a development run trusts. */
export default defineConfig({
  base: "./",
  plugins: [react(), classicScript(), looserPolicyInDevelopment()],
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
});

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

/** The development server's page needs inline scripts and a socket; the built one never does. */
function looserPolicyInDevelopment(): Plugin {
  return {
    name: "looser-policy-in-development",
    apply: "serve",
    transformIndexHtml: {
      order: "pre",
      handler: (html) =>
        html
          .replace("script-src 'self'", "script-src 'self' 'unsafe-inline'")
          .replace("connect-src 'self'", "connect-src 'self' ws://localhost:5173"),
    },
  };
}

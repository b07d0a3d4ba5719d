import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";
import {
  DEFAULT_API_BASE,
  EVIDENCE_SERVICE_ADDRESS,
  GOOGLE_CLIENT_ID,
  GOOGLE_SIGN_IN_SCRIPT,
  isSet,
  MICROSOFT_AUTHORITY,
  MICROSOFT_CLIENT_ID,
} from "./common/product.js";
import { type Allowed, contentPolicy, withContentPolicy } from "./tools/contentPolicy.js";

/** Each of these takes the place of its value in `common/product.ts`. */
const CORVANE_API_BASE = process.env.CORVANE_API_BASE?.trim() || DEFAULT_API_BASE;
const CORVANE_MICROSOFT_CLIENT_ID =
  process.env.CORVANE_MICROSOFT_CLIENT_ID?.trim() || MICROSOFT_CLIENT_ID;
const CORVANE_GOOGLE_CLIENT_ID = process.env.CORVANE_GOOGLE_CLIENT_ID?.trim() || GOOGLE_CLIENT_ID;

/** The page for an ordinary browser: plain files that any web server can serve. */
export default defineConfig({
  root: "src/web",
  base: "./",
  publicDir: "../../public",
  plugins: [react(), withContentPolicy(contentPolicy(allowed()))],
  // By name: a prefix would write every other variable of the kind into the page, secrets too.
  define: {
    "import.meta.env.CORVANE_API_BASE": JSON.stringify(CORVANE_API_BASE),
    "import.meta.env.CORVANE_MICROSOFT_CLIENT_ID": JSON.stringify(CORVANE_MICROSOFT_CLIENT_ID),
    "import.meta.env.CORVANE_GOOGLE_CLIENT_ID": JSON.stringify(CORVANE_GOOGLE_CLIENT_ID),
  },
  build: {
    outDir: "../../build/web",
    emptyOutDir: true,
    target: "es2023",
    assetsInlineLimit: 0,
    chunkSizeWarningLimit: 4000,
    rollupOptions: { input: ["src/web/index.html", "src/web/sign-in.html"] },
  },
  // Vite gives the ports from 5173 on to any project, whose pages could read this one's storage.
  preview: { host: "localhost", port: 6174, strictPort: true },
});

/** The service and the providers that this build knows, and nobody else. */
function allowed(): Allowed {
  const google = new URL(GOOGLE_SIGN_IN_SCRIPT).href;
  const googlePages = new URL("/gsi/", google).href;
  return {
    "connect-src": [
      ...[CORVANE_API_BASE, EVIDENCE_SERVICE_ADDRESS]
        .filter(isSet)
        .map((address) => new URL(address).origin),
      ...(CORVANE_MICROSOFT_CLIENT_ID ? [new URL(MICROSOFT_AUTHORITY).origin] : []),
      ...(CORVANE_GOOGLE_CLIENT_ID ? [googlePages] : []),
    ],
    ...(CORVANE_GOOGLE_CLIENT_ID && {
      "script-src": [google],
      "frame-src": [googlePages],
      "style-src": [new URL("/gsi/style", google).href],
    }),
  };
}

import type { Plugin } from "vite";

/** From where each kind of content may be loaded. Anything else is refused. */
const POLICY = {
  "default-src": ["'self'"],
  "script-src": ["'self'"],
  "style-src": ["'self'", "'unsafe-inline'"],
  "img-src": ["'self'", "data:", "blob:"],
  "font-src": ["'self'", "data:"],
  "connect-src": ["'self'"],
  "object-src": ["'none'"],
  "base-uri": ["'self'"],
  "form-action": ["'self'"],
} as const;

export type Allowed = Partial<Record<keyof typeof POLICY | "frame-src", readonly string[]>>;

export function contentPolicy(more: Allowed = {}): string {
  const names = new Set([...Object.keys(POLICY), ...Object.keys(more)] as (keyof Allowed)[]);
  return [...names]
    .map((name) => {
      const own = name in POLICY ? POLICY[name as keyof typeof POLICY] : ["'self'"];
      return [name, ...own, ...(more[name] ?? [])].join(" ");
    })
    .join("; ");
}

/** Adds the policy to the beginning of a page, before its first script. */
export function withContentPolicy(policy: string): Plugin {
  const attrs = { "http-equiv": "Content-Security-Policy", content: policy };
  return {
    name: "content-policy",
    transformIndexHtml: {
      order: "pre",
      handler: () => [{ tag: "meta", attrs, injectTo: "head-prepend" }],
    },
  };
}

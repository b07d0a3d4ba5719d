/** The parsed address; absent when the text is none. */
export function parseUrl(text: string): URL | undefined {
  return URL.canParse(text) ? new URL(text) : undefined;
}

const OWN_MACHINE = ["localhost", "127.0.0.1", "[::1]"];

/** Nobody on the way can read or change what passes: https, or plain http within this machine. */
export function isPrivateAddress({ protocol, hostname }: URL): boolean {
  return protocol === "https:" || (protocol === "http:" && OWN_MACHINE.includes(hostname));
}

/** The origin, when the text names that alone and the way to it is private. */
export function privateOrigin(text: string): string | undefined {
  const url = parseUrl(text.trim());
  if (!url || url.username || url.password || url.search || url.hash) return undefined;
  return url.pathname === "/" && isPrivateAddress(url) ? url.origin : undefined;
}

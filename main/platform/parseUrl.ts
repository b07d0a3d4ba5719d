/** The parsed address, or undefined when the text isn't one. */
export function parseUrl(text: string): URL | undefined {
  return URL.canParse(text) ? new URL(text) : undefined;
}

const OWN_MACHINE = ["localhost", "127.0.0.1", "[::1]"];

/** Whether nobody on the way can read or change the traffic: https, or http within this machine. */
export function isPrivateAddress({ protocol, hostname }: URL): boolean {
  return protocol === "https:" || (protocol === "http:" && OWN_MACHINE.includes(hostname));
}

/** The origin that the text names, or undefined if it says more than that or isn't private. */
export function privateOrigin(text: string): string | undefined {
  const url = parseUrl(text.trim());
  if (!url || url.username || url.password || url.search || url.hash) return undefined;
  return url.pathname === "/" && isPrivateAddress(url) ? url.origin : undefined;
}

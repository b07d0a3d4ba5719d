export const EXTERNAL_IMAGE_TEXT = "External image not shown — open it in the browser.";

export type ImageSource = { kind: "inline"; src: string } | { kind: "external"; href: string };

/** Only what came with the artifact itself is shown: an address would tell somebody that it was. */
export function imageSource(address: string): ImageSource {
  const trimmed = address.trim();
  return /^(?:data|blob):/i.test(trimmed)
    ? { kind: "inline", src: trimmed }
    : { kind: "external", href: trimmed };
}

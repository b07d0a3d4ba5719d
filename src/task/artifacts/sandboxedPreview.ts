import { escapeHtml } from "../../../common/lib/html.js";

/**
 * The document in which markup of an agent is drawn. Its frame allows no scripts, forms or windows;
 * this keeps it from loading anything, and from leading anywhere when it is clicked.
 */
export function sandboxedPreviewDocument(markup: string): string {
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'; img-src data: blob:; font-src data:;">
<style>
html { background: #fff; color: #111; font: 14px/1.5 system-ui, sans-serif; }
body { margin: 12px; }
img, svg { max-width: 100%; height: auto; }
</style>
</head>
<body inert>${markup}</body>
</html>`;
}

/** A picture that came as an address. It is drawn like markup: some take a page minutes. */
export function pictureMarkup(address: string): string {
  return `<img alt="Rendered artifact" src="${escapeHtml(address)}">`;
}

/**
 * Only a picture that came with the artifact itself is shown: any other address would tell somebody
 * that it was.
 */
export function isInlineImage(address: string): boolean {
  return /^\s*(?:data|blob):/i.test(address);
}

/** Without the picture's own bytes. */
export function imageAddressLabel(address: string): string {
  const label = address.trim();
  return /^data:/i.test(label) ? (label.split(",", 1)[0] ?? "") : label;
}

import { escapeHtml } from "../../../common/lib/html.js";

/**
 * The document that shows an agent's markup. Its frame doesn't allow scripts, forms or new windows.
 * This document also prevents the markup from loading anything, and its links from working.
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

/**
 * Shows a picture from an address as markup in the frame, because some pictures take a page minutes
 * to draw.
 */
export function pictureMarkup(address: string): string {
  return `<img alt="Rendered artifact" src="${escapeHtml(address)}">`;
}

/**
 * True only for pictures that are included in the artifact. Loading any other address would tell
 * its owner that the artifact was opened.
 */
export function isInlineImage(address: string): boolean {
  return /^\s*(?:data|blob):/i.test(address);
}

/** The address without the picture's data. */
export function imageAddressLabel(address: string): string {
  const label = address.trim();
  return /^data:/i.test(label) ? (label.split(",", 1)[0] ?? "") : label;
}

/*
 * Renders the preview for several designs and reads the markup back from the frame's srcdoc, since
 * the frame's content isn't part of the page's own text.
 */
import { cleanup, render, screen } from "@testing-library/react";
import { expect, it } from "vitest";
import type { DesignPayload } from "../../project/artifact.js";
import { SandboxedPreview } from "./SandboxedPreview.js";

/** The content of the frame's body. Undefined if there is no frame. */
function drawn(design: DesignPayload): string | undefined {
  cleanup();
  render(<SandboxedPreview design={design} />);
  const frame = screen.queryByTitle("Sandboxed artifact preview");
  expect(frame?.getAttribute("sandbox") ?? "").toBe("");
  // The s flag lets the match span line breaks in the markup.
  return /<body inert>(.*)<\/body>/s.exec(frame?.getAttribute("srcdoc") ?? "")?.[1];
}

it("shows only what the artifact contains, in a frame that can't run or load anything", () => {
  expect(drawn({ svg: "<svg/>", html: "<p>" })).toBe("<svg/>");
  // An empty svg counts as missing, so the html is drawn instead.
  expect(drawn({ svg: "", html: "<p>" })).toBe("<p>");
  // The space and the capitals show that the address is trimmed and its scheme matched in any
  // case; the quote must be escaped to stay inside src.
  const picture = drawn({ imageUrl: ' DATA:image/png,"><script>' });
  expect(picture).toContain('src="DATA:image/png,&#34;&#62;&#60;script&#62;"');
  expect(document.body.textContent).toBe("DATA:image/png");
  expect(drawn({ imageUrl: "https://pictures.test/a.png" })).toBeUndefined();
  expect(document.querySelector("img")).toBeNull();
  expect(document.body.textContent).toContain("https://pictures.test/a.png");
  expect(drawn({})).toBeUndefined();
  expect(document.body.textContent).toBe("No preview in this return.");
});

/*
 * Picks one way to show a design, by the first field that can be used. Markup and inline images
 * both end up in `SandboxedFrame`, which wraps them into a document for an iframe; external images
 * and live pages are only named as text. `DrawnMarkup` adds a view of the source, and the frame
 * hands the keyboard focus back to the app.
 */
import { ShieldCheck } from "lucide-react";
import { useEffect, useMemo, useRef, useState } from "react";
import { Chip } from "../../components/ui/Chip.js";
import { Icon } from "../../components/ui/Icon.js";
import { LinkButton } from "../../components/ui/LinkButton.js";
import { Log } from "../../components/ui/Log.js";
import { Measured } from "../../components/ui/Measured.js";
import type { DesignPayload } from "../../project/artifact.js";
import {
  imageAddressLabel,
  isInlineImage,
  pictureMarkup,
  sandboxedPreviewDocument,
} from "./previewDocument.js";

/** Shows how a design looks. Markup from an agent can neither run code nor load anything. */
export function SandboxedPreview({ design }: { design: DesignPayload }) {
  const { svg, html, imageUrl, url } = design;
  // An empty `svg` gives way to `html`. If either has content, the image and the address are not
  // looked at.
  const markup = svg || html;
  if (markup) return <DrawnMarkup markup={markup} />;
  if (imageUrl && isInlineImage(imageUrl)) {
    return (
      <>
        <SandboxedFrame markup={pictureMarkup(imageUrl.trim())} />
        <Measured className="as-written">{imageAddressLabel(imageUrl)}</Measured>
      </>
    );
  }
  // Only images that aren't inline get this far. The address is written out as text and never
  // becomes the source of an image, so showing it causes no request.
  if (imageUrl) {
    return (
      <>
        <p>External image not shown — open it in the browser.</p>
        <p className="muted">The app does not fetch what an agent's return points at.</p>
        <Measured className="as-written">{imageUrl.trim()}</Measured>
      </>
    );
  }
  if (url) {
    return (
      <>
        <p className="as-written">Live preview at {url}.</p>
        <p className="muted">
          A scripted live app opens in the installed app rather than the read-only sandbox.
        </p>
      </>
    );
  }
  return <p className="muted">No preview in this return.</p>;
}

/**
 * The source is shown as a text child, which React escapes, so the markup is drawn only inside the
 * frame.
 */
function DrawnMarkup({ markup }: { markup: string }) {
  const [isSourceShown, setIsSourceShown] = useState(false);
  return (
    <>
      <p className="line">
        <Chip>
          <Icon of={ShieldCheck} />
          sandboxed
        </Chip>
        <span className="hint">no scripts · no network · isolated origin</span>
        <LinkButton
          className="end"
          aria-expanded={isSourceShown}
          onClick={() => setIsSourceShown(!isSourceShown)}
        >
          {isSourceShown ? "Hide source" : "View source"}
        </LinkButton>
      </p>
      <SandboxedFrame markup={markup} />
      {isSourceShown && <Log aria-label="Source">{markup}</Log>}
    </>
  );
}

function SandboxedFrame({ markup }: { markup: string }) {
  // The element around the frame receives the focus, because it belongs to the app's own document,
  // where key events can reach the app's shortcuts.
  const place = useRef<HTMLDivElement>(null);
  const frame = useRef<HTMLIFrameElement>(null);
  const content = useMemo(() => sandboxedPreviewDocument(markup), [markup]);

  // A click into the frame also moves the keyboard focus there, and the app's shortcuts would stop
  // working.
  useEffect(() => {
    // The window also loses the focus when the operator switches to another program. The active
    // element tells the cases apart: only if it is this frame is the focus taken back.
    const takeFocusBack = () => {
      // This can't be asked later: a frame that is still loading is no longer the active element
      // then, but the window hasn't got the focus back either.
      if (document.activeElement !== frame.current) return;
      // Waits until the browser has finished moving the focus. The frame may be unmounted by then,
      // hence the `?.`, and `preventScroll` keeps the page from jumping to the preview.
      setTimeout(() => place.current?.focus({ preventScroll: true }));
    };
    // Listens on the window, since clicks inside the frame don't reach this document as events.
    window.addEventListener("blur", takeFocusBack);
    return () => window.removeEventListener("blur", takeFocusBack);
  }, []);

  // Both negative tab indexes keep the Tab key from stopping here. The outer one also makes the
  // div focusable by code; without it, `focus` would have no effect.
  return (
    <div ref={place} tabIndex={-1} className="sandboxed-frame">
      <iframe
        ref={frame}
        title="Sandboxed artifact preview"
        sandbox=""
        tabIndex={-1}
        srcDoc={content}
      />
    </div>
  );
}

import { X } from "lucide-react";
import { Dialog } from "radix-ui";
import { type ReactNode, useRef } from "react";
import { classNames } from "../../lib/classNames.js";
import { useKeptFocus } from "../../lib/useKeptFocus.js";
import { Button } from "./Button.js";
import { LayerBody } from "./LayerBody.js";
import { type LayerFocus, useFocusOnText, useLayerFocus } from "./layerFocus.js";
import "./layer.css";
import "./drawer.css";

interface Props {
  open: boolean;
  /** Called for Escape, the close button and, if enabled, a click outside. */
  onClose: () => void;
  title: string;
  /** The name for screen readers, if it differs from the title. */
  label?: string;
  /** Shown below the title: a sentence or several elements. */
  subtitle?: ReactNode;
  closeLabel?: string;
  /** Stays visible while the body scrolls. */
  footer?: ReactNode;
  children: ReactNode;
  /**
   * With `false`, the page stays usable and F6 reaches the drawer. Otherwise the drawer keeps the
   * focus.
   */
  modal?: boolean;
  closeOnPressOutside?: boolean;
  /** Covers a column of this element, and not the edge of the page. */
  within?: HTMLElement | null;
  focus?: LayerFocus;
  /** Identifies the content. When it changes, the body scrolls to the top. */
  contentKey?: string;
  /** Makes the drawer a form, which Enter and a `type="submit"` button send. */
  onSubmit?: () => void;
  className?: string;
  testId?: string;
}

/** A panel at the right edge for details or a form. */
export function Drawer({
  open,
  onClose,
  title,
  label,
  subtitle,
  closeLabel = "Close",
  footer,
  children,
  modal = true,
  closeOnPressOutside = false,
  within,
  focus,
  contentKey,
  onSubmit,
  className,
  testId,
}: Props) {
  const layerFocus = useLayerFocus(focus);
  return (
    <Dialog.Root open={open} modal={modal} onOpenChange={(next) => next || onClose()}>
      <Dialog.Portal container={within}>
        {!within && <div className={classNames("scrim", !modal && "passable")} />}
        <Dialog.Content
          asChild
          {...layerFocus}
          aria-modal={modal || undefined}
          {...(label && { "aria-label": label, "aria-labelledby": undefined })}
          aria-describedby={undefined}
          data-focus-region={modal ? undefined : "drawer"}
          data-testid={testId}
          className={classNames("drawer", within && "floating", className)}
          onFocusOutside={(event) => event.preventDefault()}
          onPointerDownOutside={(event) => closeOnPressOutside || event.preventDefault()}
        >
          <LayerBody onSubmit={onSubmit}>
            <header>
              <Dialog.Title title={title}>{title}</Dialog.Title>
              <Button kind="quiet" small icon={X} aria-label={closeLabel} onClick={onClose} />
              {typeof subtitle === "string" ? <p className="muted">{subtitle}</p> : subtitle}
            </header>
            <Body key={contentKey} title={title}>
              {children}
            </Body>
            {footer && <footer>{footer}</footer>}
          </LayerBody>
        </Dialog.Content>
      </Dialog.Portal>
    </Dialog.Root>
  );
}

function Body({ title, children }: Pick<Props, "title" | "children">) {
  const place = useRef<HTMLElement>(null);
  useKeptFocus(place);
  useFocusOnText(place);
  return (
    // Has the focus after a click and after the last step, so that the keyboard scrolls it. Without a
    // name, a screen reader would then read all of it, and only afterwards what came of that step.
    <section ref={place} className="body" tabIndex={-1} aria-label={title}>
      {children}
    </section>
  );
}

import { X } from "lucide-react";
import { Dialog } from "radix-ui";
import { type ReactNode, useRef } from "react";
import { classNames } from "../../lib/classNames.js";
import { useKeptFocus } from "../../lib/useKeptFocus.js";
import { Button } from "./Button.js";
import { LayerBody } from "./LayerBody.js";
import { type LayerFocus, useLayerFocus } from "./layerFocus.js";
import "./layer.css";
import "./drawer.css";

interface Props {
  open: boolean;
  /** Escape, the close button and, if wanted, a press outside. */
  onClose: () => void;
  title: string;
  /** The layer's name where it isn't its title. */
  label?: string;
  /** Below the title: a sentence, or several elements. */
  subtitle?: ReactNode;
  closeLabel?: string;
  /** Stays in sight while the body scrolls. */
  footer?: ReactNode;
  children: ReactNode;
  /**
   * `false` for a drawer that F6 reaches as a region beside the rail and the page. A modal one
   * pulls the focus back whenever it leaves.
   */
  modal?: boolean;
  closeOnPressOutside?: boolean;
  /** Covers a column of this element instead of the page's edge, without a scrim. */
  within?: HTMLElement | null;
  focus?: LayerFocus;
  /** What the body shows: another thing begins at its top. */
  contentKey?: string;
  /** Makes the drawer a form, sent by Enter and its `type="submit"` button. */
  onSubmit?: () => void;
  className?: string;
  testId?: string;
}

/** A layer at the right edge for one thing's details, or for a form. */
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
            <Body key={contentKey}>{children}</Body>
            {footer && <footer>{footer}</footer>}
          </LayerBody>
        </Dialog.Content>
      </Dialog.Portal>
    </Dialog.Root>
  );
}

function Body({ children }: { children: ReactNode }) {
  const place = useRef<HTMLDivElement>(null);
  useKeptFocus(place);
  return (
    <div ref={place} className="body">
      {children}
    </div>
  );
}

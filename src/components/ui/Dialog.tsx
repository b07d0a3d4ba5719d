import { Dialog as Toolkit } from "radix-ui";
import { type ReactNode, useContext } from "react";
import { classNames } from "../../lib/classNames.js";
import { IsCovered } from "./isCovered.js";
import { LayerBody } from "./LayerBody.js";
import { useLayerFocus } from "./layerFocus.js";
import "./layer.css";
import "./dialog.css";

interface Props {
  open: boolean;
  /** Called for Escape and, if enabled, a click outside. Add a "Cancel" button as well. */
  onClose: () => void;
  /** The dialog's name, which is also its heading unless `header` replaces that. */
  title: string;
  /** A small line above the heading. */
  eyebrow?: ReactNode;
  /** A button at the end of the heading. */
  corner?: ReactNode;
  /** Replaces the heading. `null` means none. */
  header?: ReactNode;
  children?: ReactNode;
  /** The buttons: Cancel first, the primary one last. */
  footer?: ReactNode;
  closeOnPressOutside?: boolean;
  /** Makes the dialog a form, which Enter and a `type="submit"` button send. */
  onSubmit?: () => void;
  /** Use `alertdialog` for a question that interrupts the operator. */
  role?: "dialog" | "alertdialog";
  className?: string;
  testId?: string;
}

/** A dialog in the middle of the window, for one question. */
export function Dialog({
  open,
  onClose,
  title,
  eyebrow,
  corner,
  header,
  children,
  footer,
  closeOnPressOutside = false,
  onSubmit,
  role = "dialog",
  className,
  testId,
}: Props) {
  const focus = useLayerFocus();
  const isCovered = useContext(IsCovered);
  return (
    <Toolkit.Root open={open && !isCovered} onOpenChange={(next) => next || onClose()}>
      <Toolkit.Portal>
        <Toolkit.Overlay className="scrim centred">
          <Toolkit.Content
            asChild
            {...focus}
            role={role}
            aria-modal
            aria-describedby={undefined}
            aria-label={header === undefined ? undefined : title}
            data-testid={testId}
            className={classNames("dialog", className)}
            onPointerDownOutside={(event) => closeOnPressOutside || event.preventDefault()}
          >
            <LayerBody onSubmit={onSubmit}>
              {header === undefined ? (
                <div className="heading">
                  <div>
                    {eyebrow && <p className="hint">{eyebrow}</p>}
                    <Toolkit.Title>{title}</Toolkit.Title>
                  </div>
                  {corner}
                </div>
              ) : (
                header
              )}
              {children}
              {footer && <footer>{footer}</footer>}
            </LayerBody>
          </Toolkit.Content>
        </Toolkit.Overlay>
      </Toolkit.Portal>
    </Toolkit.Root>
  );
}

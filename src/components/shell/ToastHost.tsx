import { X } from "lucide-react";
import { Toaster } from "sonner";
import { Icon } from "../ui/Icon.js";
import { Mark } from "../ui/Mark.js";
import "./toastHost.css";

/** Displays the messages of `notify`, above everything else but below a drawer's close button. */
export function ToastHost() {
  return (
    <Toaster
      position="top-right"
      offset={{ top: 72, right: 16 }}
      expand
      closeButton
      icons={{
        info: <Mark state="plain" />,
        success: <Mark state="done" />,
        warning: <Mark state="caution" />,
        error: <Mark state="failed" />,
        close: <Icon of={X} />,
      }}
      toastOptions={{ unstyled: true, classNames: { toast: "toast" } }}
    />
  );
}

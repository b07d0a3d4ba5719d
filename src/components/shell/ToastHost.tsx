import { Toaster } from "sonner";
import { useResolvedTheme } from "../../lib/theme.js";
import "./toastHost.css";

export function ToastHost() {
  return <Toaster position="top-right" theme={useResolvedTheme()} className="toast-host" />;
}

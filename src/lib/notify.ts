import { toast } from "sonner";

/** Where an action reports its result: as a toast of the page, or as a note beside the run. */
export interface Notifier {
  info(text: string): void;
  error(text: string): void;
}

interface Toasts extends Notifier {
  success(text: string): void;
  warning(text: string): void;
}

/**
 * The page's toasts: one sentence about something that just happened. They disappear after a few
 * seconds.
 */
export const notify: Toasts = {
  info: (text) => void toast.info(text),
  error: (text) => void toast.error(text),
  success: (text) => void toast.success(text),
  warning: (text) => void toast.warning(text),
};

import type { LucideIcon } from "lucide-react";
import { classNames } from "../../lib/classNames.js";
import "./icon.css";

export type { LucideIcon };

/** An icon beside text, hidden from screen readers: `<Icon of={Plus} />`. */
export function Icon({ of: Sign, className }: { of: LucideIcon; className?: string }) {
  return (
    <Sign className={classNames("icon", className)} size={14} strokeWidth={1.75} aria-hidden />
  );
}

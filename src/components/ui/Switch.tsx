import { pressable } from "./pressable.js";
import "./switch.css";

interface Props {
  /** What is switched, for screen readers. The words beside the switch are "On" and "Off". */
  label: string;
  on: boolean;
  onChange: (on: boolean) => void;
  disabled?: boolean;
  busy?: boolean;
  title?: string;
}

export function Switch({ label, on, onChange, disabled, busy, title }: Props) {
  return (
    <button
      type="button"
      role="switch"
      className="switch"
      aria-label={label}
      aria-checked={on}
      title={title}
      {...pressable({ disabled, busy, onClick: () => onChange(!on) })}
    >
      {on ? "On" : "Off"}
    </button>
  );
}

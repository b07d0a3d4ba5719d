import { pressable } from "./pressable.js";
import "./switch.css";

interface Props {
  /** What the switch controls, for screen readers. The text beside it is "On" or "Off". */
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

import "./progress.css";

interface Props {
  label: string;
  /** From 0 to 1. If the real value isn't known, use a `Spinner` with a sentence. */
  done: number;
}

export function Progress({ label, done }: Props) {
  const percent = Math.round(Math.min(1, Math.max(0, done)) * 100);
  return (
    <div
      role="progressbar"
      className="progress"
      aria-label={label}
      aria-valuenow={percent}
      aria-valuemin={0}
      aria-valuemax={100}
    >
      <i style={{ width: `${percent}%` }} />
    </div>
  );
}

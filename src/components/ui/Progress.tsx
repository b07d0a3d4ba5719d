import "./progress.css";

interface Props {
  label: string;
  /** From 0 to 1, and only a true number: otherwise a `Spinner` and a sentence. */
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

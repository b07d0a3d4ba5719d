import "./keys.css";

/** The keys of a shortcut: `<Keys keys="Ctrl 1" />`. */
export function Keys({ keys }: { keys: string }) {
  return (
    <span className="keys">
      {keys.split(" ").map((key) => (
        <kbd key={key}>{key}</kbd>
      ))}
    </span>
  );
}

import "./spinner.css";

/** Something is awaited. The words beside it say what. */
export function Spinner() {
  return <i className="spinner" aria-hidden />;
}

import "./spinner.css";

/** Shows that something is in progress. Text beside it says what. */
export function Spinner() {
  return <i className="spinner" aria-hidden />;
}

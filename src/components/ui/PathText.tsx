import { Tooltip } from "./Tooltip.js";
import "./pathText.css";

/** A path on one line. The complete path appears when the mouse is over it or it has the focus. */
export function PathText({ path }: { path: string }) {
  return (
    <Tooltip text={path}>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the whole path must be reachable by keyboard */}
      <span className="measured cut path-text" tabIndex={0}>
        {path}
      </span>
    </Tooltip>
  );
}

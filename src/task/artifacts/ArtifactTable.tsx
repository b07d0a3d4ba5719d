import { useState } from "react";
import { Button } from "../../components/ui/Button.js";
import type { DataTable } from "../../project/artifact.js";

/**
 * Up to this size, a table is shown completely. Of a larger one, only the beginning is shown at
 * first.
 */
const SHOWN_CELLS = 4000;

export function ArtifactTable({ table: { columns, rows } }: { table: DataTable }) {
  const [isWhole, setIsWhole] = useState(false);
  const shown = isWhole ? rows : rows.slice(0, Math.ceil(SHOWN_CELLS / columns.length));
  return (
    <>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reachable by keyboard */}
      <div className="scrolled" tabIndex={0}>
        <table className="measured">
          <thead>
            <tr>
              {columns.map((column, index) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: a table never changes
                <th key={index}>{column}</th>
              ))}
            </tr>
          </thead>
          <tbody>
            {shown.map((cells, row) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: a table never changes
              <tr key={row}>
                {cells.map((cell, column) => (
                  // biome-ignore lint/suspicious/noArrayIndexKey: a table never changes
                  <td key={column}>{cell}</td>
                ))}
              </tr>
            ))}
          </tbody>
        </table>
      </div>
      {shown.length < rows.length && (
        <Button small onClick={() => setIsWhole(true)}>
          Show all {rows.length} rows
        </Button>
      )}
    </>
  );
}

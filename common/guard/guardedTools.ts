/** The tools of Claude Code that Connect sets the guard up for. */
const guardedShells = ["Bash", "PowerShell"] as const;
export const guardedFileTools = ["Read", "Write", "Edit", "MultiEdit", "NotebookEdit"] as const;
export const guardedTools = [...guardedShells, ...guardedFileTools];

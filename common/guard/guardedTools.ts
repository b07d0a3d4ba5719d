/** The tools of Claude Code for which Connect installs the guard. */
const guardedShells = ["Bash", "PowerShell"] as const;
export const guardedFileTools = ["Read", "Write", "Edit", "MultiEdit", "NotebookEdit"] as const;
export const guardedTools = [...guardedShells, ...guardedFileTools];

/** The tools of Claude Code for which Connect installs the guard. */
const guardedShells = ["Bash", "PowerShell"] as const;
export const guardedFileTools = ["Read", "Write", "Edit", "MultiEdit", "NotebookEdit"] as const;
/** Prints lines of the files that it searches. */
export const guardedSearch = "Grep";
export const guardedTools = [...guardedShells, ...guardedFileTools, guardedSearch];

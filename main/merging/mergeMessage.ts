/**
 * What the commit of a merge says. Hooks that check messages know the first line from git's own
 * merges.
 */
export function mergeMessage(laneBranch: string, into: string, taskId: string): string {
  return `Merge ${laneBranch} into ${into}\n\nOstrand promotion: ${taskId} (${laneBranch} -> ${into})`;
}

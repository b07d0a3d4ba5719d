/** A command that the operator is told to run in his own terminal. */
export interface ToldCommand {
  text: string;
  /** Where it has to run. Null if it works from any folder. */
  folder: string | null;
}

/** `withFolder` gets the folder as a shell takes it. If no shell does, `inFolder` has to run there. */
export function toldCommand(
  folder: string,
  inFolder: string,
  withFolder: (quoted: string) => string,
): ToldCommand {
  const quoted = quotedForShell(folder);
  return quoted === null ? { text: inFolder, folder } : { text: withFolder(quoted), folder: null };
}

/** For a sentence after the word "run". */
export function commandInWords({ text, folder }: ToldCommand): string {
  return folder === null ? `“${text}”` : `“${text}” in ${folder}`;
}

/** For a button that copies the command. Undefined if it works only in its folder. */
export function remedyOf(command: ToldCommand | null): string | undefined {
  return command?.folder === null ? command.text : undefined;
}

/** Null if the path contains characters that a shell would interpret. */
export function quotedForShell(path: string): string | null {
  return /["$%!`\r\n]|\\$/.test(path) ? null : `"${path}"`;
}

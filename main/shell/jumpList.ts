import type { MenuCommand } from "../../common/shell/navigation.js";
import type { JumpListTask } from "../platform/desktop.js";

const JUMP_LIST_ENTRIES: readonly {
  argument: string;
  command: MenuCommand;
  title: string;
  description: string;
}[] = [
  {
    argument: "--new-task",
    command: "new-task",
    title: "New task",
    description: "Open Ostrand and start a new task",
  },
  {
    argument: "--open-board-folder",
    command: "open-board-folder",
    title: "Open board folder",
    description: "Open Ostrand and choose the board folder",
  },
];

/**
 * The entries in the menu of the Windows taskbar button. Each starts the application with its own
 * argument.
 */
export function jumpListTasks(programPath: string): JumpListTask[] {
  return JUMP_LIST_ENTRIES.map(({ argument, title, description }) => ({
    program: programPath,
    arguments: argument,
    title,
    description,
    iconPath: programPath,
    iconIndex: 0,
  }));
}

/**
 * The command in the arguments of a start. The last one counts, and unknown arguments are ignored.
 */
export function launchCommandFromArgv(args: readonly string[]): MenuCommand | undefined {
  return args
    .map((argument) => JUMP_LIST_ENTRIES.find((entry) => entry.argument === argument)?.command)
    .findLast((command) => command !== undefined);
}

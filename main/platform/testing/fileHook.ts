import type { FileHandle } from "node:fs/promises";
import path from "node:path";
import type { FileEffects, FileOperations } from "../fileEffects.js";

interface FileOperation {
  /**
   * The name of the operation, such as `rename` or `open`. For an open file, `handle.write` and the
   * like.
   */
  name: string;
  /** The file concerned. For a rename or link, the new name. */
  file: string;
  flags?: unknown;
}

/** Runs before an operation. If it throws, the operation fails with that error. */
export type FileHook = (operation: FileOperation) => void | Promise<void>;

/** The same effects, with a hook before every file operation. */
export function withFileHook<Effects extends FileEffects>(
  hook: FileHook,
  effects: Effects,
): Effects {
  const files: FileOperations = intercept(effects.files, (name, args) => {
    const file = path.normalize(String(name === "rename" || name === "link" ? args[1] : args[0]));
    return { name, file, flags: name === "open" ? args[1] : undefined };
  });
  return { ...effects, files };

  function intercept<Target extends object>(
    target: Target,
    describe: (name: string, args: unknown[]) => FileOperation,
  ): Target {
    return new Proxy(target, {
      get(_, name) {
        const member = Reflect.get(target, name);
        if (typeof member !== "function" || typeof name !== "string") return member;
        return async (...args: unknown[]) => {
          const operation = describe(name, args);
          await hook(operation);
          const result = await Reflect.apply(member, target, args);
          return name === "open" ? interceptHandle(result, operation.file) : result;
        };
      },
    });
  }

  function interceptHandle(handle: FileHandle, file: string): FileHandle {
    return intercept(handle, (name) => ({ name: `handle.${name}`, file }));
  }
}

export function fileError(code: string): Error {
  return Object.assign(new Error(`${code}: made for a test`), { code });
}

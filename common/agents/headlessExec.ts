import { isJsonObject } from "../lib/json.js";

/** How to start an agent's program without a window: the name of the program and its arguments. */
export interface HeadlessExecDecl {
  cmd: string;
  args: string[];
}

/** Each of these stands for a whole argument and is filled in when a run starts. */
const HEADLESS_EXEC_PLACEHOLDERS = ["{cwd}", "{prompt}", "{handoffPath}", "{packetPath}"] as const;

export type HeadlessPlaceholder = (typeof HEADLESS_EXEC_PLACEHOLDERS)[number];

const HEADLESS_CMD_RE = /^[A-Za-z0-9][A-Za-z0-9._-]{0,63}$/;
const HEADLESS_LITERAL_ARG_RE = /^[A-Za-z0-9._=:@/-]{1,128}$/;
const HEADLESS_ARGS_MAX = 32;

/**
 * Programs that can run arbitrary code named in their arguments, without any shell character. No
 * agent program starts with one of them, so declarations and custom launch commands mustn't either.
 */
export const DANGEROUS_LEADING_EXECUTABLES: ReadonlySet<string> = new Set([
  // Shells and command processors
  ...["cmd", "command", "bash", "sh", "zsh", "dash", "ksh", "csh", "fish"],
  ...["powershell", "pwsh"],
  // Script hosts, HTML applications, library and applet launchers, system programs that run code
  ...["wscript", "cscript", "mshta", "rundll32", "regsvr32", "regsvcs", "installutil", "msbuild"],
  ...["wmic", "certutil", "bitsadmin", "forfiles", "conhost", "scriptrunner", "hh", "msdt"],
  ...["ie4uinit", "pcalua"],
  // Installers, fetchers and packers that can run or stage code
  ...["msiexec", "regasm", "curl", "reg", "esentutl", "expand", "extrac32", "makecab"],
  ...["mavinject", "presentationhost"],
  // General interpreters, runtimes and launchers
  ...["python", "python3", "pythonw", "py", "node", "deno", "bun", "ruby", "perl", "php", "lua"],
  ...["groovy", "osascript", "env", "xargs", "start", "call", "explorer"],
]);

/** Program names are compared in this form: lower case and without an ending such as `.exe`. */
export function normalizeExecName(name: string): string {
  return name.toLowerCase().replace(/\.(?:exe|com|bat|cmd|ps1|vbs|js|jse|wsf)$/, "");
}

export function isHeadlessPlaceholder(text: string): text is HeadlessPlaceholder {
  return HEADLESS_EXEC_PLACEHOLDERS.some((placeholder) => placeholder === text);
}

/**
 * A copy with only `cmd` and `args`, in this order, because approvals hash its JSON text. An
 * invalid declaration is rejected as a whole, never repaired.
 */
export function normalizeHeadlessExecDecl(raw: unknown): HeadlessExecDecl | undefined {
  if (!isJsonObject(raw)) return undefined;
  const { cmd, args } = raw;
  if (typeof cmd !== "string" || !HEADLESS_CMD_RE.test(cmd)) return undefined;
  if (DANGEROUS_LEADING_EXECUTABLES.has(normalizeExecName(cmd))) return undefined;
  if (!Array.isArray(args) || args.length > HEADLESS_ARGS_MAX) return undefined;
  if (!args.every(isHeadlessArgument)) return undefined;
  return { cmd, args: [...args] };
}

function isHeadlessArgument(value: unknown): value is string {
  return (
    typeof value === "string" &&
    (isHeadlessPlaceholder(value) || HEADLESS_LITERAL_ARG_RE.test(value))
  );
}

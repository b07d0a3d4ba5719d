import path from "node:path";
import { isTextList } from "../../../common/lib/json.js";
import type { VerifyConfig } from "../../../common/verify/verifyProposal.js";
import { readRegularFile } from "../../platform/regularFiles.js";

/**
 * The text of a new verify file, as formatters write it: with each command on one line, and indented
 * like `package.json`. Otherwise a project that checks its own format would refuse the file.
 */
export async function layOutVerifyConfig(config: VerifyConfig, folder: string): Promise<string> {
  const example = await readRegularFile(path.join(folder, "package.json"), "utf8").catch(() => "");
  const [, indent = "  "] = /^([ \t]+)"/m.exec(example) ?? [];
  return `${layOut(config, indent, "\n")}\n`;
}

function layOut(value: unknown, indent: string, newLine: string): string {
  if (isTextList(value)) return `[${value.map((word) => JSON.stringify(word)).join(", ")}]`;
  if (typeof value !== "object" || value === null) return JSON.stringify(value);
  const inner = newLine + indent;
  const isList = Array.isArray(value);
  const members = Object.entries(value).map(([name, member]) => {
    const text = layOut(member, indent, inner);
    return inner + (isList ? text : `${JSON.stringify(name)}: ${text}`);
  });
  return `${isList ? "[" : "{"}${members.join(",")}${newLine}${isList ? "]" : "}"}`;
}

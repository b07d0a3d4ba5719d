import { mkdir, readFile, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import path from "node:path";
import { xdgFolder } from "../userFolders.js";
import { htmlAddress } from "./groundPage.js";

/** What the system calls the windows, so that it doesn't take them for the user's own browser. */
export const SYSTEM_NAME = "Ostrand";

/**
 * On Wayland, the browser names a window after the path of its first address. It also keeps the last
 * size for each path, so every window needs another one. The system sees "_" in place of "/" and
 * ":", and so the same name for all.
 */
export function firstAddress(html: string, token: string): string {
  const bits = Number.parseInt(token.slice(0, 8), 16).toString(2).padStart(32, "0");
  const row = bits.replaceAll("0", "/").replaceAll("1", ":");
  return htmlAddress(html).replace(";", `;${SYSTEM_NAME}${row}?${token};`);
}

const NAME_ON_WAYLAND = `chrome-_text_html;${SYSTEM_NAME}${"_".repeat(32)}-Default`;

/** On Wayland, the system finds a window's title and icon in the desktop file of its name. */
export async function writeDesktopFile(icon = ""): Promise<void> {
  const { platform, env } = process;
  if (platform !== "linux" || !env.WAYLAND_DISPLAY) return;
  const data = xdgFolder(env.XDG_DATA_HOME, path.join(homedir(), ".local", "share"));
  const file = path.join(data, "applications", `${NAME_ON_WAYLAND}.desktop`);
  const text = `[Desktop Entry]
Type=Application
Name=${SYSTEM_NAME}
Icon=${icon.replaceAll("\\", "\\\\").replaceAll("\n", "\\n")}
NoDisplay=true
SingleMainWindow=true
`;
  if ((await readFile(file, "utf8").catch(() => "")) === text) return;
  await mkdir(path.dirname(file), { recursive: true });
  await writeFile(file, text);
}

import { existsSync } from "node:fs";
import { connect } from "node:net";

const ANSWER_TIME_MS = 2000;

/**
 * Whether the display that the environment names exists. Returns true when that isn't certain,
 * because the application should refuse to start only if there is definitely no display.
 */
export async function displayAnswers(): Promise<boolean> {
  const { DISPLAY = "", WAYLAND_DISPLAY } = process.env;
  const [, host = "", number] = /^([^:/]*):(\d+)(?:\.\d+)?$/.exec(DISPLAY) ?? [];
  if (process.platform !== "linux" || WAYLAND_DISPLAY || number === undefined) return true;
  if (host !== "" && host !== "unix") return await listens({ host, port: 6000 + Number(number) });
  const socket = `/tmp/.X11-unix/X${number}`;
  // Some displays listen only on an abstract socket, which has no file.
  return (
    (existsSync(socket) && (await listens({ path: socket }))) || listens({ path: `\0${socket}` })
  );
}

function listens(address: { path: string } | { host: string; port: number }): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(address);
    const answer = (listening: boolean) => {
      socket.destroy();
      resolve(listening);
    };
    socket.setTimeout(ANSWER_TIME_MS, () => answer(false));
    socket.once("connect", () => answer(true));
    socket.once("error", () => answer(false));
  });
}

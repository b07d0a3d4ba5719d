import { attempt } from "./attempt.js";
import type { ProtocolSession } from "./protocol.js";

interface WindowTitle {
  set(title: string): void;
  /** Sets the title again, because a newly loaded page has its own. */
  write(): void;
  flash(on: boolean): void;
}

const FLASH_MS = 700;

/**
 * Controls the title of a window, which the system takes from its page. The taskbar shows it too,
 * so a changing title serves to ask for attention on every system.
 */
export function keepTitle(session: ProtocolSession, first: string): WindowTitle {
  let title = first;
  let marked = false;
  let flashing: NodeJS.Timeout | undefined;

  const write = () => {
    const text = marked ? `● ${title}` : title;
    attempt(
      session.send("Runtime.evaluate", { expression: `document.title = ${JSON.stringify(text)}` }),
    );
  };
  return {
    write,
    set(next) {
      title = next;
      write();
    },
    flash(on) {
      if (on === (flashing !== undefined)) return;
      clearInterval(flashing);
      flashing = undefined;
      marked = on;
      write();
      if (!on) return;
      flashing = setInterval(() => {
        marked = !marked;
        write();
      }, FLASH_MS);
    },
  };
}

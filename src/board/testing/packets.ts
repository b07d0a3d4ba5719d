import type { ObservedReturn } from "../../../common/board/opsSnapshot.js";
import { parsePacket } from "../packetParser.js";
import type { PacketRecord } from "../packetRecord.js";

/** Creates a task's packet with one signal block for each of `signals`. */
export function testPacket(
  id: string,
  state: string,
  ...signals: Record<string, string>[]
): PacketRecord {
  const blocks = signals.map((fields) => {
    const lines = Object.entries(fields).map(([key, value]) => `${key}=${value}`);
    return `\n## TAVRIN_SIGNAL\n\n\`\`\`text\n${lines.join("\n")}\n\`\`\`\n`;
  });
  const text = `# ${id} - Sort the list\n\nState: ${state}\nOwner: claude\n${blocks.join("")}`;
  const packet = parsePacket(text, `${id}.md`, `/board/queue/${id}.md`);
  if (!packet) throw new Error(`The packet of ${id} wasn't read.`);
  return packet;
}

/** The same packet with what the record knows of its last return. */
export function observed(packet: PacketRecord, facts: ObservedReturn): PacketRecord {
  const signals = packet.signals.map((signal) =>
    signal === packet.lastSignal ? { ...signal, observed: facts } : signal,
  );
  return { ...packet, signals, lastSignal: signals.at(-1) ?? null };
}

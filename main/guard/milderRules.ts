import type { RecordType } from "../../common/board/recordTypes.js";
import {
  GUARD_RULES,
  type GuardChoice,
  guardRuleSpec,
} from "../../common/guard/guardRuleControls.js";
import type { GuardRuleChange } from "../../common/guard/guardSettings.js";
import { isJsonObject, objectsIn, parseJson, textOrNull } from "../../common/lib/json.js";
import { readRegularFile } from "../platform/regularFiles.js";
import { isHashedRight } from "../record/eventChain.js";
import { eventPathOf } from "../record/headRecords.js";
import { isOwnOrder, isWhollyOwn } from "../record/ownOrders.js";
import { readGuardSettings } from "./guardSettingsFile.js";

/**
 * The guard's settings lie on the board, and whoever sends a board may have switched some rules off.
 * A choice that is milder than the rule as shipped counts only if this operator made it in Ostrand.
 */

const STRICTNESS: readonly unknown[] = ["off", "ask", "deny"] satisfies GuardChoice[];

function isMilder(choice: unknown, other: unknown): boolean {
  return STRICTNESS.indexOf(choice) < STRICTNESS.indexOf(other);
}

/** The milder choices in the settings file, whoever made them. */
export function milderChoices(bytes: Uint8Array | undefined): GuardRuleChange[] {
  const { settings } = readGuardSettings(bytes);
  return GUARD_RULES.flatMap(({ id, default: shipped }) => {
    const choice = settings[id] ?? shipped;
    return isMilder(choice, shipped) ? { rule: id, choice } : [];
  });
}

/** Those that don't count. */
export async function unconfirmedChoices(
  board: string,
  bytes: Uint8Array | undefined,
): Promise<GuardRuleChange[]> {
  const milder = milderChoices(bytes);
  if (milder.length === 0 || isWhollyOwn(board)) return [];
  const own = await ownChoices(board);
  return milder.filter(({ rule, choice }) =>
    isMilder(choice, own.get(rule) ?? guardRuleSpec(rule)?.default),
  );
}

/** The settings with these rules as shipped. */
export function withoutChoices(
  unconfirmed: readonly GuardRuleChange[],
  settings: Readonly<Record<string, GuardChoice>>,
): Record<string, GuardChoice> {
  const shipped = unconfirmed.map(({ rule }) => [rule, guardRuleSpec(rule)?.default ?? "ask"]);
  return { ...settings, ...Object.fromEntries(shipped) };
}

const TYPE = "guard_settings" satisfies RecordType;

/**
 * This operator's last choice for each rule. The chain isn't checked, because that would take the
 * guard seconds: each record's own hash covers what it says, and the data folder knows the hash.
 */
async function ownChoices(board: string): Promise<ReadonlyMap<unknown, unknown>> {
  const log = await readRegularFile(eventPathOf(board), "utf8").catch(() => "");
  const changes = log.split("\n").flatMap((line) => {
    const record = line.includes(TYPE) && parseJson(line);
    if (!isJsonObject(record) || record.type !== TYPE) return [];
    const chainHash = String(record.chainHash);
    const isOwn =
      isOwnOrder(board, { type: TYPE, chainHash }) &&
      isHashedRight(line, record, textOrNull(record.chainPrev));
    return isOwn ? objectsIn(record.changes) : [];
  });
  return new Map(changes.map(({ rule, to }) => [rule, to]));
}

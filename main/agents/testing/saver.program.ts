/*
 * Runs three saves in turn on one board, round after round, until one throws or the process is
 * killed.
 */
import { readGuardRuleSettings, saveGuardRuleSettings } from "../../guard/guardRuleSettings.js";
import { saveAccessProfile } from "../accessRegistry.js";
import { saveAgentProfile } from "../registryEdits.js";

/** Saves everything that the operator can set on a board, again and again. */
const [boardFolderPath = ""] = process.argv.slice(2);
const name = "x".repeat(20_000);
// Comes before the first save, so it doesn't show that anything is stored yet.
process.stdout.write("started");
for (;;) {
  await saveAgentProfile({ boardFolderPath, agent: { id: "a", name } });
  await saveAccessProfile({ boardFolderPath, entry: { id: "b", name } });
  const read = await readGuardRuleSettings(boardFolderPath);
  if (!read.ok) throw new Error(read.message);
  // Flips the rule, so each round brings a change: "deny" becomes "off", and anything else, even
  // unset, becomes "deny".
  const choice = read.settings["git.clean"] === "deny" ? "off" : "deny";
  const changes = [{ rule: "git.clean", choice }];
  await saveGuardRuleSettings({ boardFolderPath, changes, baseDigest: read.digest });
}

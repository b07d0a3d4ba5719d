import { writeFileSync } from "node:fs";

const ANA = "[user]\nname = Ana\nemail = ana@example.com\n";

/** Git then reads this file in place of the machine's settings. */
export function setGitSettings(file: string, settings = ANA): void {
  writeFileSync(
    file,
    `[init]\ndefaultBranch = main\n[maintenance]\nauto = false\n[core]\nexcludesFile =\nattributesFile =\n${settings}`,
  );
  process.env.GIT_CONFIG_GLOBAL = file;
  process.env.GIT_CONFIG_NOSYSTEM = "1";
}

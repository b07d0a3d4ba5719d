/*
 * Builds the sentences that tell an operator how to get blocked or quarantined program files back.
 * `quarantineAdvice` supplies fragments that agree in number with the file list, and the two
 * functions after it set them into full texts. The place names are constants because the guard's
 * texts use them too, so both name the same menus.
 */
import type { ConnectorProblem } from "../../common/agents/connectStatus.js";
import { joinWithAnd } from "../../common/lib/joinWithAnd.js";

/** What to do when antivirus software blocks one of the console's programs. */

export const QUARANTINE_PLACE = "Windows Security → Virus & threat protection → Protection history";
export const CONNECT_AGENTS = "Connect my agents";
export const CONNECT_PLACE = "Settings → Connected apps";

interface QuarantineAdvice {
  names: string;
  isAre: "is" | "are";
  it: "it" | "them";
  /** Without a full stop, because the sentence continues. */
  restore: string;
  notListed: string;
}

/**
 * Two files give "are", "them" and "If they aren’t in the list"; one file gives the singular. An
 * empty list also counts as singular.
 */
export function quarantineAdvice(files: readonly string[]): QuarantineAdvice {
  const names = joinWithAnd(files);
  const several = files.length > 1;
  const it = several ? "them" : "it";
  return {
    names,
    isAre: several ? "are" : "is",
    it,
    restore: `To restore ${it}, open your antivirus’s quarantine list (on Windows: ${QUARANTINE_PLACE}), restore ${names} and allow ${it}`,
    notListed: several
      ? "If they aren’t in the list, reinstall Ostrand."
      : "If it isn’t in the list, reinstall Ostrand.",
  };
}

/**
 * The switch has no default, so under strict checks a new `kind` without a case fails to compile.
 */
export function connectorProblemTexts({ kind, files }: ConnectorProblem): {
  headline: string;
  restore: string;
} {
  const { names, isAre, it, restore, notListed } = quarantineAdvice(files);
  const several = files.length > 1;
  const helper = several
    ? `connection helper files (${names}, the small programs that connect your coding tools to Ostrand)`
    : `connection helper (${names}, the small program that connects your coding tools to Ostrand)`;
  const connect = `choose ${CONNECT_AGENTS} in ${CONNECT_PLACE}`;
  // This is a whole sentence for files that are present but not allowed to run. The `restore`
  // fragment is for files that are gone, which is why "missing" uses that one instead.
  const allow = `To let ${it} run, open your antivirus’s list of blocked items (on Windows: ${QUARANTINE_PLACE}), find ${names} and allow ${it} (in Windows Security: Allow on device), then ${connect}.`;
  switch (kind) {
    case "absent":
      return {
        headline: `This build of Ostrand comes without its ${helper}`,
        restore: "You can go on without it: agents that Ostrand runs itself need no connection.",
      };
    case "blocked":
      return {
        headline: `Ostrand wasn’t allowed to run its ${helper}`,
        restore: `Antivirus software or your computer’s security settings may have blocked ${it}. ${allow}`,
      };
    // The cause is uncertain here, so the text offers both ways out: allow the file, or reinstall
    // if it isn't listed.
    case "unstartable":
      return {
        headline: `Ostrand couldn’t start its ${helper}`,
        restore: `Antivirus software or your computer’s security settings may have blocked ${it}, or the ${several ? "files" : "file"} may be damaged. ${allow} ${notListed}`,
      };
    case "missing":
      return {
        headline: `Ostrand’s ${helper} ${isAre} missing`,
        restore: `Antivirus software may have quarantined ${it}. ${restore}, then ${connect}. ${notListed}`,
      };
  }
}

/** For a guard that works but is slower than usual. */
export function guardViaHelperSentence(files: readonly string[]): string {
  // `restore` has no full stop, so the next step can follow it after a comma.
  const { names, isAre, it, restore } = quarantineAdvice(files);
  return `Claude Code’s guard runs through the connection helper, so each check takes longer: ${names} ${isAre} missing from its own program. Antivirus software may have quarantined ${it}. ${restore}, then choose ${CONNECT_AGENTS} in ${CONNECT_PLACE}.`;
}

import type { RepositorySettings } from "../../common/agents/repositorySettings.js";
import type { TavrinBridge } from "../../common/bridge.js";
import { createQuestions } from "../lib/questions.js";

/** Null if the operator changed his mind about the start. */
type Answer = "trust" | "without" | null;

export const settingsQuestions = createQuestions<RepositorySettings, Answer>();

export type SettingsBridge = Pick<
  TavrinBridge,
  "repositorySettingsToJudge" | "judgeRepositorySettings"
>;

/**
 * Asks the operator once whether an agent's program may use the settings that the repository brings.
 * Whatever isn't answered isn't used. False if he changed his mind about the start.
 */
export async function askAboutSettings(
  bridge: SettingsBridge,
  place: Parameters<SettingsBridge["repositorySettingsToJudge"]>[0],
): Promise<boolean> {
  const settings = await bridge.repositorySettingsToJudge(place).catch(() => null);
  const answer = settings && (await settingsQuestions.ask(settings));
  if (!settings || answer === undefined) return true;
  if (answer === null) return false;
  const { fingerprint } = settings;
  await bridge.judgeRepositorySettings({ ...place, fingerprint, isTrusted: answer === "trust" });
  return true;
}

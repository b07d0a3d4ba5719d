import { useStore } from "zustand";
import { createStore } from "zustand/vanilla";
import type { RepositorySettings } from "../../common/agents/repositorySettings.js";
import type { TavrinBridge } from "../../common/bridge.js";
import { createQuestions } from "../lib/questions.js";

/** Null if the operator changed his mind about the start. */
type Answer = "trust" | "without" | null;

export const settingsQuestions = createQuestions<RepositorySettings, Answer>();

export type SettingsBridge = Pick<TavrinBridge, "repositorySettings" | "judgeRepositorySettings">;

type Place = Parameters<SettingsBridge["repositorySettings"]>[0];

/** Counts the answers, so that whatever shows one reads it again. */
const given = createStore<number>()(() => 0);
export const useSettingsAnswers = (): number => useStore(given);

/**
 * Asks the operator once whether an agent's program may use the settings that the repository brings.
 * Whatever isn't answered isn't used. False if he changed his mind about the start.
 */
export async function askAboutSettings(bridge: SettingsBridge, place: Place): Promise<boolean> {
  const settings = await bridge.repositorySettings(place).catch(() => null);
  return settings?.answer !== "none" || (await askAgain(bridge, place, settings));
}

/** The same, also if he has answered before. */
export async function askAgain(
  bridge: SettingsBridge,
  place: Place,
  settings: RepositorySettings,
): Promise<boolean> {
  const answer = await settingsQuestions.ask(settings);
  if (answer === undefined) return true;
  if (answer === null) return false;
  const { fingerprint } = settings;
  await bridge.judgeRepositorySettings({ ...place, fingerprint, isTrusted: answer === "trust" });
  given.setState((count) => count + 1, true);
  return true;
}

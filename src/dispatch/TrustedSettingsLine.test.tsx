/*
 * Renders the line over a stub bridge that holds one repository's answer, then presses Change
 * after the settings have moved on. It passes only if the press reads the settings again and the
 * line redraws with the new answer.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import type { RepositorySettings } from "../../common/agents/repositorySettings.js";
import { settingsQuestions } from "../agents/trustRepository.js";
import { TrustedSettingsLine } from "./TrustedSettingsLine.js";

test("says which answer counts, and asks again with one press", async () => {
  const settings: RepositorySettings = {
    ...{ repository: "/code/shop", starts: ["npx a"], sets: [], checks: [], fingerprint: "f" },
    answer: "declined",
  };
  vi.stubGlobal("tavrin", {
    // Returns a copy, so changing `settings` later doesn't alter what the line has already read.
    repositorySettings: async () => ({ ...settings }),
    async judgeRepositorySettings(given: { isTrusted: boolean; fingerprint: string }) {
      // Refuses a judgement on an outdated fingerprint: one on "f" after the change to "g" would
      // throw and leave the answer "declined".
      if (given.fingerprint !== settings.fingerprint) throw new Error("They have changed.");
      settings.answer = given.isTrusted ? "trusted" : "declined";
    },
  });
  onTestFinished(settingsQuestions.register(async () => "trust"));
  render(<TrustedSettingsLine taskId="TASK-0001" agentId="claude" />);
  await screen.findByText(/starts without the settings that shop brings/);
  // An agent's work has been merged meanwhile.
  settings.fingerprint = "g";
  fireEvent.click(screen.getByRole("button", { name: "Change" }));
  await screen.findByText(/uses the settings that shop brings/);
  expect(settings.answer).toBe("trusted");
});

/*
 * Holds the general settings: theme, board folder, the way back to the setup screen and the
 * setting for usage events. Theme and folder live in shared stores, so the parts here read them
 * through hooks and keep only short-lived state, such as an open picker or a notice. Leaving the
 * page and the mark for a seen welcome screen belong together: the mark is set or cleared before
 * the page changes.
 */
import { useState } from "react";
import { useShallow } from "zustand/shallow";
import { THEME_LABEL, type ThemePreference } from "../../common/lib/theme.js";
import { analyticsEvents } from "../analytics/analyticsEvents.js";
import { UsageEventsSetting } from "../analytics/UsageEventsSetting.js";
import { recordUsageEvent } from "../analytics/usageStore.js";
import { useBoard } from "../board/useBoard.js";
import { Banner } from "../components/ui/Banner.js";
import { Block } from "../components/ui/Block.js";
import { Button } from "../components/ui/Button.js";
import { Chip } from "../components/ui/Chip.js";
import { Choice } from "../components/ui/Choice.js";
import { Facts } from "../components/ui/Facts.js";
import { PathText } from "../components/ui/PathText.js";
import { CONNECT_AGENTS } from "../connect/antivirusAdvice.js";
import { sentenceText } from "../lib/errorTexts.js";
import { useGoTo } from "../lib/goTo.js";
import { useThemePreference } from "../lib/theme.js";
import { clearWelcomeSeen, markWelcomeSeen } from "../lib/welcomeSeen.js";

/** The theme, the board folder and the setup screen. */
export function GeneralSection() {
  const goTo = useGoTo();
  return (
    <section id="settings-general" aria-label="General">
      <h2 className="only-heard">General</h2>
      <ThemePicker />
      <BoardFolder />
      <Block heading="Setup screen">
        <p>
          See the first-run setup again — connect the coding agents on this machine and choose the
          repository agents work in.
        </p>
        <Button
          onClick={() => {
            // Cleared before the change of page, so the setup screen already counts as not seen
            // when `/welcome` opens.
            clearWelcomeSeen();
            goTo("/welcome");
          }}
        >
          Show the setup screen again
        </Button>
      </Block>
      <UsageEventsSetting />
    </section>
  );
}

/**
 * The choices in the order they are offered. Light and dark use the shared labels, while the entry
 * for the system has its own short name here.
 */
const THEMES: readonly { value: ThemePreference; name: string }[] = [
  { value: "light", name: THEME_LABEL.light },
  { value: "dark", name: THEME_LABEL.dark },
  { value: "system", name: "System" },
];

function ThemePicker() {
  const [theme, setTheme] = useThemePreference();
  return (
    <Block heading="Theme">
      <p className="hint">Light or Dark — pick one, or follow the system.</p>
      <Choice
        label="Theme"
        value={theme}
        options={THEMES}
        onChange={(choice) => {
          // The event gets `choice` and not `theme`, because `theme` still holds the old value
          // during this call.
          setTheme(choice);
          recordUsageEvent(analyticsEvents.settingsChanged("theme", choice));
        }}
      />
    </Block>
  );
}

const UPDATED = "Project folder updated.";
/**
 * Quotes the label of the button in the connected apps section through the same constant, so the
 * text still names the right button if the label changes.
 */
const REPORT_THERE = `“${CONNECT_AGENTS}” below lets your coding tools report there too, and follow its guard rules.`;

function BoardFolder() {
  const goTo = useGoTo();
  // The selector builds a new object on each call. `useShallow` compares its fields, so a change
  // elsewhere in the board doesn't count as a change here.
  const board = useBoard(
    useShallow(({ folderPath, error, isLoading, connectFolder, refresh, disconnect }) => ({
      folderPath,
      error,
      isLoading,
      connectFolder,
      refresh,
      disconnect,
    })),
  );
  const [picking, setPicking] = useState(false);
  const [notice, setNotice] = useState<string | null>(null);

  async function change(): Promise<void> {
    setPicking(true);
    // Removes the result of the previous attempt, so that an old message doesn't stand beside an
    // open picker.
    setNotice(null);
    try {
      const folder = await board.connectFolder();
      // `board` is the value from the render in which the button was clicked, so this compares the
      // new folder with the previous one. Choosing "/a" again while "/a" is open gives only the
      // first sentence; choosing "/b" adds the hint about connecting the tools. Without a folder
      // in the result, no notice appears.
      if (folder) setNotice(folder === board.folderPath ? UPDATED : `${UPDATED} ${REPORT_THERE}`);
    } catch (error) {
      setNotice(sentenceText(error));
    } finally {
      // Runs after a failure too. Otherwise all three buttons would stay blocked.
      setPicking(false);
    }
  }

  function disconnect(): void {
    // Otherwise the setup screen would connect the default board again.
    markWelcomeSeen();
    board.disconnect();
    // Replaces the current history entry, so going back doesn't lead to the settings of a board
    // that was just disconnected.
    goTo("/", { replace: true });
  }

  return (
    <Block heading="Project memory">
      <p>
        Choose where Ostrand keeps task history, agent messages, evidence, and proof records on this
        machine.{" "}
        {board.folderPath && (
          <Chip tone="verified" mark="done">
            connected
          </Chip>
        )}
      </p>
      {board.folderPath && (
        <Facts facts={[["Current folder", <PathText key="path" path={board.folderPath} />]]} />
      )}
      {board.error && <Banner tone="pending">{sentenceText(board.error)}</Banner>}
      {notice && <Banner role="status">{notice}</Banner>}
      <div className="line">
        <Button busy={picking} onClick={() => void change()}>
          {picking ? "Opening picker…" : "Change folder"}
        </Button>
        <Button disabled={picking || board.isLoading} onClick={() => void board.refresh()}>
          Refresh folder
        </Button>
        <Button kind="quiet" disabled={picking} onClick={disconnect}>
          Disconnect folder
        </Button>
      </div>
    </Block>
  );
}

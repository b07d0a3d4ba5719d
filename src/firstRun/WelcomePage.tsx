/*
 * Draws the two steps of the first screen. Wizard holds what they share: useAgentLook searches for
 * agents, useWelcome keeps the step, the connection report and the actions, and welcomeAgentRows
 * joins the search with the board's agents. ConnectBeat lists these rows above the connect buttons
 * or, once there is a report, above Connected. The main button there calls goOn, which brings up
 * RepositoryBeat, where choosing a repository or leaving ends the screen.
 */
import type { ConnectedFiles } from "../../common/agents/connectStatus.js";
import type { TavrinBridge } from "../../common/bridge.js";
import { WINDOW_TITLE } from "../../common/product.js";
import { type AgentLook, useAgentLook } from "../agents/useAgentLook.js";
import { UsageConsentAsk } from "../analytics/UsageConsentAsk.js";
import { useBoard } from "../board/useBoard.js";
import { Banner } from "../components/ui/Banner.js";
import { Button } from "../components/ui/Button.js";
import { LinkButton } from "../components/ui/LinkButton.js";
import { PathText } from "../components/ui/PathText.js";
import { ProductMark } from "../components/ui/ProductMark.js";
import { CONNECT_AGENTS } from "../connect/antivirusAdvice.js";
import { ConnectReport } from "../connect/ConnectReport.js";
import { canConnectAgain } from "../connect/provisionView.js";
import { getTavrinBridge, hasHostedService } from "../lib/bridge.js";
import { useFocusOnArrival } from "../lib/useFocusOnArrival.js";
import { useKeyedBridgeRead } from "../lib/useKeyedBridgeRead.js";
import { LOST_BOARD_TEXT, useLostBoard } from "./useLostBoard.js";
import { useWelcome, type Welcome } from "./useWelcome.js";
import {
  LOOK_FAILED_TEXT,
  lookedAgainText,
  type WelcomeAgentRow,
  wayOn,
  welcomeAgentRows,
} from "./welcomeView.js";
import "./firstRun.css";

/**
 * The first screen: shows the agents on this computer and the record's folder, and leads to the
 * app.
 */
export function WelcomePage() {
  // Wizard's hooks need a bridge and can't be called conditionally, so they sit in a component
  // that is mounted only if there is one.
  const bridge = getTavrinBridge();
  return bridge ? <Wizard bridge={bridge} /> : null;
}

function Wizard({ bridge }: { bridge: TavrinBridge }) {
  const look = useAgentLook(bridge);
  const agents = useBoard(({ opsSnapshot }) => opsSnapshot?.agents);
  // Without a list of detected agents the number is 0. It only goes into the usage event at the
  // end.
  const welcome = useWelcome(bridge, look.detected?.length ?? 0);
  // A report on screen counts as busy too, so that a board coming back doesn't take the operator
  // away from it.
  const isLost = useLostBoard(welcome.connecting || welcome.report !== null);
  // Ids and kinds go into one flat list, so that either can match: an agent with the id "reviewer"
  // and the kind "claude" adds both words.
  const onBoard = (agents ?? []).flatMap(({ id, kind }) => [id, kind]);
  const rows = welcomeAgentRows({ ...look, onBoard });
  return (
    <div className="first-run">
      <header>
        <ProductMark />
        {WINDOW_TITLE}
      </header>
      {welcome.beat === "connect" ? (
        <ConnectBeat welcome={welcome} look={look} rows={rows} />
      ) : (
        <RepositoryBeat welcome={welcome} />
      )}
      {welcome.folderError && (
        <Banner
          tone="alarm"
          role="alert"
          action={
            <Button small onClick={welcome.chooseFolder}>
              Choose a different board folder
            </Button>
          }
        >
          <p>{welcome.folderError}</p>
          {isLost && <p>{LOST_BOARD_TEXT}</p>}
        </Banner>
      )}
      <footer>
        <UsageConsentAsk />
        <p className="hint">
          Your board and its record stay on this machine
          {hasHostedService() && " until you sign in and use a hosted feature"}. No account is
          required to start.
        </p>
      </footer>
    </div>
  );
}

interface BeatProps {
  welcome: Welcome;
  look: AgentLook;
  rows: readonly WelcomeAgentRow[];
}

/** Where the tools keep their settings unless a variable names another folder. */
const USUAL_FILES: ConnectedFiles = {
  claude: "~/.claude/settings.json",
  codex: "~/.codex/AGENTS.md",
};

function ConnectBeat({ welcome, look, rows }: BeatProps) {
  const { value } = useKeyedBridgeRead("connected files", async () =>
    getTavrinBridge()?.connectedFiles(),
  );
  // As long as the read has given no value, as without a bridge, the hint below names the usual
  // paths.
  const files = value ?? USUAL_FILES;
  // Only the first caveat is shown, even if several rows have one.
  const caveat = rows.find(({ statusCaveat }) => statusCaveat)?.statusCaveat;
  // Connecting again clears the report, so ConnectButtons comes back in its busy state until the
  // next report arrives. If no board can be opened, no report follows and the buttons stay.
  return (
    <section aria-label="Connect your agents">
      <h1>Ostrand keeps a record of what your AI agents do.</h1>
      <p>
        It asks you before destructive git and delete commands (Claude Code only), checks returns
        against the decisions you recorded, and hash-chains the record.
      </p>
      <p>
        Connect the coding agents on this machine. No account needed — the record is kept in a
        folder on this machine.
      </p>
      <ul className="rows raised" aria-label="Coding agents on this machine">
        {rows.map(({ id, label, glyph, status }) => (
          <li key={id} className="agent">
            <span className={glyph === "✓" ? "verified" : "faint"}>{glyph}</span>
            <b>{label}</b>
            <span className="muted">— {status}</span>
          </li>
        ))}
      </ul>
      {caveat && <p className="hint">{caveat}</p>}
      {welcome.report ? (
        <Connected welcome={welcome} rows={rows} />
      ) : (
        <ConnectButtons welcome={welcome} look={look} rows={rows} />
      )}
      <p className="hint">
        Connecting writes Ostrand's MCP entry into each agent's own config so their returns land on
        the record. For Claude Code it also adds session-start and guard hooks to{" "}
        <code>{files.claude}</code>; for Codex, a marked block in <code>{files.codex}</code>.
      </p>
      {welcome.folderPath && (
        <p className="hint kept-at">
          <span>Record kept at</span> <PathText path={welcome.folderPath} /> <span>·</span>
          <LinkButton onClick={welcome.chooseFolder}>Change</LinkButton>
        </p>
      )}
    </section>
  );
}

function ConnectButtons({ welcome, look, rows }: BeatProps) {
  // The two states block different buttons. "Not now" still works while agents are being
  // connected, and the result then arrives as a notification. Leaving disables the other buttons.
  const { connecting, leaving } = welcome;
  // For "connect" the main button connects the agents found; otherwise it opens the form for a
  // custom agent. Only "add-agent" also offers another search.
  const { label, act, note } = wayOn(rows);
  const found = rows.filter((row) => row.found).length;
  return (
    <>
      <div className="line">
        <Button
          kind="primary"
          busy={connecting}
          disabled={leaving}
          onClick={act === "connect" ? welcome.connect : welcome.addAgent}
        >
          {connecting ? "Connecting your agents…" : label}
        </Button>
        {act === "add-agent" && (
          <Button
            busy={look.lookingAgain}
            disabled={connecting || leaving}
            onClick={look.lookAgain}
          >
            {look.lookingAgain ? "Looking again…" : "Check again"}
          </Button>
        )}
        <Button kind="quiet" busy={leaving} onClick={welcome.leave}>
          {leaving ? "Setting up your record folder…" : "Not now"}
        </Button>
      </div>
      <p role="status" className={look.result === "failed" ? "pending" : "muted"}>
        {look.result === "failed" && LOOK_FAILED_TEXT}
        {look.result === "done" && lookedAgainText(found)}
      </p>
      {note && <p className="hint">{note}</p>}
    </>
  );
}

function Connected({ welcome, rows }: Pick<BeatProps, "welcome" | "rows">) {
  const { report } = welcome;
  // The button that was clicked disappears when the report replaces it, so the focus has to move
  // to the way on.
  const next = useFocusOnArrival<HTMLButtonElement>();
  // This has to follow the hook, because hooks must run on every render. ConnectBeat mounts this
  // part only with a report.
  if (!report) return null;
  // A report with failures doesn't stop the operator: report.ok changes the label, while goOn
  // works either way. After a replacement, showReport swaps the report in place, so this part
  // stays mounted.
  return (
    <div className="connected">
      <ConnectReport report={report} onReplaced={welcome.showReport} />
      {rows
        .filter(({ needsLogin }) => needsLogin)
        .map(({ id, label }) => (
          <p key={id} className="line">
            {label}: log in before its first run —
            <LinkButton onClick={welcome.fixLogin}>Fix login</LinkButton>
          </p>
        ))}
      <div className="line">
        <Button ref={next} kind="primary" onClick={welcome.goOn}>
          {report.ok ? "Continue" : "Continue anyway"}
        </Button>
        {canConnectAgain(report) && <Button onClick={welcome.connect}>{CONNECT_AGENTS}</Button>}
      </div>
    </div>
  );
}

function RepositoryBeat({ welcome }: Pick<BeatProps, "welcome">) {
  const next = useFocusOnArrival<HTMLButtonElement>();
  // A choice that is cancelled or fails keeps this step open. Leaving may wait for a board that is
  // still being made, so choosing is disabled meanwhile.
  return (
    <section aria-label="Choose a repository">
      <h1>Which repository should agents work in?</h1>
      <p>Agents get an isolated copy (a git worktree). Your working tree is never touched.</p>
      <div className="line">
        <Button
          ref={next}
          kind="primary"
          disabled={welcome.leaving}
          onClick={welcome.chooseRepository}
        >
          Choose a folder
        </Button>
        <Button kind="quiet" busy={welcome.leaving} onClick={welcome.leave}>
          {welcome.leaving
            ? "Setting up your record folder…"
            : "Choose later — you'll be asked before the first run"}
        </Button>
      </div>
    </section>
  );
}

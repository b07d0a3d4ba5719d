/*
 * Shows the current record folder, or advice on a place for one, and opens a folder picker on
 * request. The board store supplies the folder, the loading state and the error, and a successful
 * connectFolder leads on to the ledger. The page itself keeps only whether a choice is under way.
 * An error carried over in the navigation state is shown until the store has one of its own.
 */
import { useState } from "react";
import { useLocation } from "react-router";
import { useShallow } from "zustand/shallow";
import { WINDOW_TITLE } from "../../common/product.js";
import { useErrorShownEvent } from "../analytics/useErrorShownEvent.js";
import { errorWhyText } from "../board/boardStatus.js";
import { useBoard } from "../board/useBoard.js";
import { Banner } from "../components/ui/Banner.js";
import { Button } from "../components/ui/Button.js";
import { ProductMark } from "../components/ui/ProductMark.js";
import { sentenceText } from "../lib/errorTexts.js";
import { useGoTo } from "../lib/goTo.js";
import { readSetupError } from "./setupError.js";
import { LOST_BOARD_TEXT, useLostBoard } from "./useLostBoard.js";
import "./firstRun.css";

const IN_DOCUMENTS =
  "Suggested: a local-only folder in Documents (not OneDrive, Dropbox, Google Drive, iCloud, or Box)";

/** Where a record is safe. iCloud syncs the documents of many Macs. */
function suggestedPlace(): { advice: string; example: string } {
  // A user agent that names neither Windows nor Macintosh gets the last answer.
  const { userAgent } = navigator;
  if (userAgent.includes("Windows")) {
    return { advice: IN_DOCUMENTS, example: "C:\\Users\\<you>\\Documents\\Ostrand" };
  }
  if (userAgent.includes("Macintosh")) {
    return {
      advice:
        "Suggested: a local-only folder (not Documents or Desktop, which iCloud may sync, and not OneDrive, Dropbox, Google Drive, or Box)",
      example: "~/Ostrand",
    };
  }
  return { advice: IN_DOCUMENTS, example: "~/Documents/Ostrand" };
}

/** Lets the operator choose the folder for the board and its record. */
export function RecordFolderSetupPage() {
  const goTo = useGoTo();
  const carriedError = readSetupError(useLocation().state);
  const [opening, setOpening] = useState(false);
  // The selector builds a new object on each call, so without useShallow it would look changed
  // every time.
  const { folderPath, isLoading, error, connectFolder } = useBoard(
    useShallow(({ folderPath, isLoading, error, connectFolder }) => ({
      folderPath,
      isLoading,
      error,
      connectFolder,
    })),
  );

  // While a choice is under way, a board that comes back doesn't make this hook change the page,
  // because choose does that itself.
  const isLost = useLostBoard(opening);
  // Only the store's error is reported here, not the one carried over.
  useErrorShownEvent("setup", "board_unreadable", error !== null);

  async function choose(): Promise<void> {
    setOpening(true);
    // If connectFolder gives false, the operator stays here. The finally block frees the button
    // even after an exception.
    try {
      if (await connectFolder()) goTo("/ledger", { replace: true });
    } finally {
      setOpening(false);
    }
  }

  const place = suggestedPlace();
  // Reading comes first, because opening stays true until connectFolder has settled: with both
  // true, the button says "Reading the record…".
  const busyLabel = isLoading ? "Reading the record…" : opening ? "Opening picker…" : null;
  return (
    <div className="first-run">
      <header>
        <ProductMark />
        {WINDOW_TITLE}
      </header>
      <section aria-label="Choose the record folder">
        <h1>Where should the record be kept?</h1>
        <p>
          Ostrand keeps your tasks, your agents’ returns and the evidence chain in one folder on
          this machine. Choose that folder here. Nothing is uploaded — this screen only reads and
          writes locally.
        </p>
      </section>
      <section>
        <p className="muted">{folderPath ? "Current record folder" : place.advice}</p>
        <p className="measured">{folderPath ?? `e.g. ${place.example}`}</p>
        <div className="line">
          <Button kind="primary" busy={busyLabel !== null} onClick={() => void choose()}>
            {busyLabel ?? (folderPath ? "Change folder" : "Choose folder")}
          </Button>
          {folderPath && (
            <Button onClick={() => goTo("/ledger", { replace: true })}>Continue to My work</Button>
          )}
        </div>
        {(error || carriedError) && (
          <Banner tone="alarm" role="alert">
            <p>{error ? sentenceText(errorWhyText(error)) : carriedError}</p>
            {isLost && <p>{LOST_BOARD_TEXT}</p>}
          </Banner>
        )}
      </section>
    </div>
  );
}
